/** Files of an envelope: the document as sent and as signed, and drawn signatures. */
import { EnvelopeSchema } from "#schema/esign/esign_pb.js";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { followRecords } from "../../../core/records.ts";
import type { Store } from "../../../core/store.ts";

/**
 * The kind is the end of the file name: envelope X has esign/X.pdf as sent and esign/X.signed.pdf
 * as signed.
 */
type FileKind = "pdf" | "signed.pdf" | `${string}.png`;
const FOLDER = "esign";
const pathOf = (id: string, kind: FileKind) => `${FOLDER}/${id}.${kind}`;

export const keepFile = ({ store }: Context, id: string, kind: FileKind, content: Uint8Array): void =>
  store.files.write(pathOf(id, kind), content);

/**
 * An empty file counts as missing, in line with hasFile, which asks for a size above zero.
 */
export function readFile({ store }: Context, id: string, kind: FileKind): Buffer {
  const content = store.files.read(pathOf(id, kind));
  if (!content?.length) throw notFound("O arquivo deste documento não existe mais.");
  return content;
}
export const hasFile = ({ store }: Context, id: string, kind: FileKind): boolean =>
  store.files.size(pathOf(id, kind)) > 0;

/**
 * Matches by the start of the name, so every file whose name begins with the id goes, whatever its
 * kind.
 */
function dropFiles(store: Store, ids: readonly string[]): void {
  for (const name of store.files.namesIn(FOLDER))
    if (ids.some((id) => name.startsWith(`${FOLDER}/${id}`))) store.files.remove(name);
}

// Delete the files together with the envelope.
followRecords((store, { typeName }, { id, action }) => {
  // Acts on REMOVE only; a DELETE leaves the files in place.
  if (typeName === EnvelopeSchema.typeName && action === "REMOVE") dropFiles(store, [id]);
});

/**
 * Ids come from the stored envelopes, hidden ones included, so call this while those records still
 * exist.
 */
export const dropEnvelopes = (context: Context, orgId: string): void =>
  dropFiles(
    context.store,
    context
      .records(EnvelopeSchema, orgId)
      .listWithHidden()
      .map(({ id = "" }) => id),
  );
