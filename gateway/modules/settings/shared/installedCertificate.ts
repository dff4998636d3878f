/** The company's A1 certificate. Its file and password stand apart from the configuration, whose history keeps no copies. */
import type { Context } from "../../../core/context.ts";
import { seal, unseal } from "../../../core/vault.ts";
import { demandValid, factsOf, openSigner, readSigner, type CertificateFacts, type Signer } from "./certificate.ts";

const KIND = "gateway.Certificate";

/** Refuses a file with which nothing can be signed. */
export function installCertificate({ store, orgId }: Context, file: Buffer, password: string): CertificateFacts {
  const { certificate } = readSigner(file, password);
  store.put(KIND, orgId, {
    id: orgId,
    data: { file: seal(store, file.toString("base64")), password: seal(store, password) },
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
  const signer = openSigner(Buffer.from(unseal(store, sealed), "base64"), unseal(store, String(data.password)));
  opened.set(sealed, signer);
  return signer;
}

/** With what the company signs what it is about to send. Refuses a certificate that has expired. */
export function signerOf(context: Context): Signer | undefined {
  const signer = proofSigner(context);
  if (signer) demandValid(signer);
  return signer;
}
