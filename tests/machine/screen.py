"""A terminal's screen: where the characters stand that a console prints."""

import re

# A control sequence, a control character, or a run of text.
PIECES = re.compile(r"\x1b\[([0-9;=?]*)([a-zA-Z])|\x1b[^\[]|([\x00-\x1f])|([^\x00-\x1f]+)")


class Screen:
    """Understands what firmware and kernels send: cursor moves, erasing, scrolling. Characters past
    the last column wrap, as on a terminal, so that a text too wide for the screen shows."""

    def __init__(self, width, height):
        self._width, self._height = width, height
        self._cells = [[" "] * width for _ in range(height)]
        self._row = self._column = 0

    @property
    def lines(self):
        return ["".join(row).rstrip() for row in self._cells]

    def show(self, output):
        for match in PIECES.finditer(output):
            numbers, command, control, text = match.groups()
            if command:
                self._obey(command, [int(n) if n.isdigit() else 0 for n in numbers.split(";")])
            elif control == "\r":
                self._column = 0
            elif control == "\n":
                self._next_line()
            elif control == "\b":
                self._column = max(0, self._column - 1)
            for character in text or "":
                if self._column == self._width:
                    self._column = 0
                    self._next_line()
                self._cells[self._row][self._column] = character
                self._column += 1
        return self

    def _next_line(self):
        if self._row < self._height - 1:
            self._row += 1
        else:
            self._cells = self._cells[1:] + [[" "] * self._width]

    def _obey(self, command, numbers):
        first = numbers[0] or 1
        if command in "Hf":
            self._row = min(first, self._height) - 1
            self._column = min((numbers + [1])[1] or 1, self._width) - 1
        elif command == "A":
            self._row = max(0, self._row - first)
        elif command == "B":
            self._row = min(self._height - 1, self._row + first)
        elif command == "C":
            self._column = min(self._width - 1, self._column + first)
        elif command == "D":
            self._column = max(0, self._column - first)
        elif command == "J":
            self._erase(self._row if numbers[0] == 0 else 0, 0 if numbers[0] else self._column)
        elif command == "K":
            self._cells[self._row][self._column:] = [" "] * (self._width - self._column)

    def _erase(self, row, column):
        """Everything from there on."""
        self._cells[row][column:] = [" "] * (self._width - column)
        self._cells[row + 1:] = [[" "] * self._width for _ in self._cells[row + 1:]]
