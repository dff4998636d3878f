/**
 * The company's A1 certificate. File and password are stored apart from the configuration, so that its history has no copies. Anybody can sign up
 * with any CNPJ: only the certificate proves the company's identity. Whatever is issued, downloaded, cancelled or voided in its name must call
 * `signerOf` first, for every kind of document.
 */
import { formatDocument, isSameOwner } from "../../../../src/core/format/text.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { seal, unseal } from "../../../core/vault.ts";
import { demandValid, factsOf, openSigner, readSigner, type CertificateFacts, type Signer } from "./certificate.ts";

const KIND = "gateway.Certificate";

function demandOwn({ certificate }: Signer, cpfCnpj = ""): void {
  const { ownerDocument } = factsOf(certificate);
  if (isSameOwner(ownerDocument, cpfCnpj)) return;
  const owner = ownerDocument ? `é de ${formatDocument(ownerDocument)}` : "não diz de que CNPJ é";
  throw invalid(`O certificado ${owner}, e não desta empresa. Use o certificado dela ou o da matriz.`);
}

/** Installs a certificate; refuses one that cannot sign, or belongs to another company. */
export function installCertificate(
  { store, orgId, orgs }: Context,
  file: Buffer,
  password: string,
  cpfCnpj = orgs.get(orgId).cpfCnpj,
): CertificateFacts {
  const signer = readSigner(file, password);
  demandOwn(signer, cpfCnpj);
  const { certificate } = signer;
  store.put(KIND, orgId, {
    id: orgId,
    data: { file: seal(store, "certificate", file.toString("base64")), password: seal(store, "certificate", password) },
  });
  return factsOf(certificate);
}

/** The encrypted file in base64; nothing if none is installed. */
export const sealedCertificate = ({ store, orgId }: Context): string | undefined =>
  store.get(KIND, orgId, orgId)?.data.file as string | undefined;

/** Cache of opened certificates, since opening takes long, and a till signs many documents. */
const opened = new Map<string, Signer>();

/**
 * The signer for proofs of what the authority has already decided; nothing without a certificate. An expired one is accepted, so that the
 * decision can be stored.
 */
export function proofSigner({ store, orgId }: Context): Signer | undefined {
  const data = store.get(KIND, orgId, orgId)?.data;
  if (!data) return undefined;
  const sealed = String(data.file);
  const known = opened.get(sealed);
  if (known) return known;
  const signer = openSigner(
    Buffer.from(unseal(store, "certificate", sealed), "base64"),
    unseal(store, "certificate", String(data.password)),
  );
  opened.set(sealed, signer);
  return signer;
}

/** As `signerOf`, but answers nothing if no certificate is installed, for callers that list all missing data. */
export function findSigner(context: Context): Signer | undefined {
  const signer = proofSigner(context);
  if (!signer) return undefined;
  demandValid(signer);
  // Check the owner again, since the company's document may have changed.
  demandOwn(signer, context.orgs.get(context.orgId).cpfCnpj);
  return signer;
}

/** The company's signer. Refuses if there is none, or if it has expired or belongs to somebody else. */
export function signerOf(context: Context): Signer {
  const signer = findSigner(context);
  if (!signer) throw invalid("A empresa ainda não tem um certificado digital A1. Instale-o nas configurações fiscais.");
  return signer;
}

/** Whether a call to an authority is made by this company, which is proved by its certificate. */
export function isCalledBy(context: Context, cpfCnpj: string): boolean {
  const signer = proofSigner(context);
  return Boolean(signer) && isSameOwner(factsOf(signer!.certificate).ownerDocument, cpfCnpj);
}
