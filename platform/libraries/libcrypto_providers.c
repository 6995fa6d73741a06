/* The algorithms that check signatures, in place of libcrypto's own list: that one would bring all
 * that it has into the image. */
#include <openssl/core_dispatch.h>

#include "crypto/provider_local.h"
#include "prov/bio.h"
#include "prov/provider_ctx.h"

extern const OSSL_DISPATCH ossl_sha1_functions[], ossl_sha256_functions[];
extern const OSSL_DISPATCH ossl_rsa_keymgmt_functions[], ossl_rsa_signature_functions[];
extern const OSSL_DISPATCH ossl_dsa_keymgmt_functions[], ossl_dsa_signature_functions[];
extern const OSSL_DISPATCH ossl_SubjectPublicKeyInfo_der_to_rsa_decoder_functions[];
extern const OSSL_DISPATCH ossl_SubjectPublicKeyInfo_der_to_dsa_decoder_functions[];

#define DECODER "input=der,structure=SubjectPublicKeyInfo"

static const OSSL_ALGORITHM digests[] = {
    {"SHA1", "", ossl_sha1_functions}, {"SHA2-256:SHA256", "", ossl_sha256_functions}, {NULL}};
static const OSSL_ALGORITHM keys[] = {{"RSA:rsaEncryption", "", ossl_rsa_keymgmt_functions},
                                      {"DSA:dsaEncryption", "", ossl_dsa_keymgmt_functions},
                                      {NULL}};
static const OSSL_ALGORITHM signatures[] = {
    {"RSA", "", ossl_rsa_signature_functions}, {"DSA", "", ossl_dsa_signature_functions}, {NULL}};
static const OSSL_ALGORITHM decoders[] = {
    {"RSA:rsaEncryption", DECODER, ossl_SubjectPublicKeyInfo_der_to_rsa_decoder_functions},
    {"DSA:dsaEncryption", DECODER, ossl_SubjectPublicKeyInfo_der_to_dsa_decoder_functions},
    {NULL}};

static const OSSL_ALGORITHM* Query(void* context, int operation, int* no_cache) {
  *no_cache = 0;
  switch (operation) {
    case OSSL_OP_DIGEST:
      return digests;
    case OSSL_OP_KEYMGMT:
      return keys;
    case OSSL_OP_SIGNATURE:
      return signatures;
    case OSSL_OP_DECODER:
      return decoders;
    default:
      return NULL;
  }
}

static void Stop(void* context) {
  BIO_meth_free(ossl_prov_ctx_get0_core_bio_method(context));
  ossl_prov_ctx_free(context);
}

static int Start(const OSSL_CORE_HANDLE* core, const OSSL_DISPATCH* core_functions,
                 const OSSL_DISPATCH** functions, void** context) {
  static const OSSL_DISPATCH own_functions[] = {
      {OSSL_FUNC_PROVIDER_QUERY_OPERATION, (void (*)(void))Query},
      {OSSL_FUNC_PROVIDER_TEARDOWN, (void (*)(void))Stop},
      {0, NULL}};
  *functions = own_functions;
  *context = ossl_prov_ctx_new();
  if (!*context || !ossl_prov_bio_from_dispatch(core_functions)) return 0;
  ossl_prov_ctx_set0_core_bio_method(*context, ossl_bio_prov_init_bio_method());
  return 1;
}

const OSSL_PROVIDER_INFO ossl_predefined_providers[] = {{"default", NULL, Start, NULL, 1}, {NULL}};
