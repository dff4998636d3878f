/**
 * The company's A1 certificate. Its file and password stand apart from the configuration, whose history keeps no copies.
 *
 * A CNPJ is only typed, and whoever signs up can type any: nothing but the certificate proves whose it is. So whatever the
 * company issues, fetches, cancels or voids in its name asks for `signerOf` first, whichever kind of document it is.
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

/** Refuses a file with which nothing can be signed, and one of somebody else than the company with this document. */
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

/** The file as base64, sealed; nothing when none is installed. */
export const sealedCertificate = ({ store, orgId }: Context): string | undefined =>
  store.get(KIND, orgId, orgId)?.data.file as string | undefined;

/** Opening a file takes long, and a till signs one document after the other. */
const opened = new Map<string, Signer>();

/**
 * With what the proof of something is signed that the authority has decided already; nothing when no certificate is
 * installed. One that has expired meanwhile keeps nobody from storing what was decided.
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

/** The same as `signerOf`, for those who tell with all else that is missing that no certificate is installed. */
export function findSigner(context: Context): Signer | undefined {
  const signer = proofSigner(context);
  if (!signer) return undefined;
  demandValid(signer);
  // The company's document may have changed since.
  demandOwn(signer, context.orgs.get(context.orgId).cpfCnpj);
  return signer;
}

/** With what the company signs, and proves who it is. Refuses where there is none, where it has expired or is another's. */
export function signerOf(context: Context): Signer {
  const signer = findSigner(context);
  if (!signer) throw invalid("A empresa ainda não tem um certificado digital A1. Instale-o nas configurações fiscais.");
  return signer;
}

/** How authorities know who calls: by the certificate behind the call, and not by what the caller says of himself. */
export function isCalledBy(context: Context, cpfCnpj: string): boolean {
  const signer = proofSigner(context);
  return Boolean(signer) && isSameOwner(factsOf(signer!.certificate).ownerDocument, cpfCnpj);
}
