/** Simulated cloud drives of connected accounts, from which files and folders can be imported. */
import { DriveService, type DriveItemJson } from "#schema/integrations/drives_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { categoryNumber, isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { storeFile } from "../files/shared/contents.ts";
import { credentialsOf, keyOf } from "./shared/credentials.ts";
import { playedProviders } from "./shared/playedProviders.ts";

/**
 * A drive item plus what this code needs to serve it: the id of the folder it lies in, its text
 * and its media type. Items at the top level have an empty parent, which is also what a missing
 * folderId becomes.
 */
interface Entry extends DriveItemJson {
  parent: string;
  content?: string;
  type?: string;
}

/**
 * One fixed tree serves each connected drive. A parent must be the id of a folder in this list, or
 * the item can't be reached by browsing.
 */
const entries: readonly Entry[] = [
  { id: "p1", parent: "", name: "Contabilidade", isFolder: true },
  { id: "p2", parent: "", name: "Fornecedores", isFolder: true },
  {
    id: "a1",
    parent: "",
    name: "Metas do ano.csv",
    type: "text/csv",
    content: "Mês;Meta\nJaneiro;12000,00\nFevereiro;12500,00\n",
  },
  {
    id: "a2",
    parent: "p1",
    name: "Despesas de dezembro.csv",
    type: "text/csv",
    content: "Descrição;Vencimento;Valor\nEnergia elétrica;12/01/2027;1350,90\nInternet;15/01/2027;189,90\n",
  },
  {
    id: "a3",
    parent: "p2",
    name: "Oferta da torrefação.txt",
    type: "text/plain",
    content: "Fornecedor: Torrefação Alto da Serra\n10 x café torrado 21,40\n5 x café moído 19,80\n",
  },
];

const CLOUD_STORAGE = 16;

/**
 * Gate for both methods: the connection must be a cloud drive, be operational and have its stored
 * key accepted by the provider. It returns nothing and throws otherwise, so callers await it
 * before they touch the entries.
 */
async function open(context: Context, id = ""): Promise<void> {
  const drive = context.records(IntegrationSchema).get(id);
  if (categoryNumber(drive.providerInfo?.category) !== CLOUD_STORAGE)
    throw invalid("Esta conexão não é de um drive.", "integrationId");
  if (!isOperational(drive)) throw invalid(`O drive "${drive.name}" está desconectado.`, "integrationId");
  try {
    const { refused } = await playedProviders.ask(context, newId(), {
      service: drive.service!,
      key: keyOf(credentialsOf(context, id)),
    });
    // Thrown inside the try, this passes through the catch below and is rethrown there, because
    // only NoAnswer is translated.
    if (refused) throw invalid(refused.text);
  } catch (error) {
    if (error instanceof NoAnswer) throw invalid(`O drive "${drive.name}" não respondeu. Tente de novo em instantes.`);
    throw error;
  }
}

/**
 * Counts bytes, not characters: "Mês" has 3 letters but gives "4", since ê takes two bytes in
 * UTF-8.
 */
const sizeOf = ({ content = "" }: Entry) => String(Buffer.byteLength(content));

rule(DriveService.method.list, async ({ integrationId, folderId = "" }, context) => {
  await open(context, integrationId);
  // The top level has no entry of its own, so only a non-empty id is looked up. The id of a file
  // is refused like an unknown one.
  if (folderId && !entries.some(({ id, isFolder }) => isFolder && id === folderId))
    throw notFound("Esta pasta não existe mais no drive.");
  const found = entries.filter(({ parent }) => parent === folderId);
  // Fields are picked one by one, so parent, content and type stay out of the answer. Folders get
  // neither size nor date, since spreading false adds nothing.
  return {
    items: found.map(({ id, name, isFolder, ...entry }) => ({
      id,
      name,
      isFolder,
      ...(!isFolder && { size: sizeOf({ id, name, ...entry }), modifiedAt: "2026-12-10T12:00:00.000Z" }),
    })),
  };
});

rule(DriveService.method.import, async ({ integrationId, ids = [] }, context) => {
  await open(context, integrationId);
  // Unknown ids and folders both become undefined, and one of them refuses the whole request
  // before anything is stored. An id given twice is passed to storeFile twice.
  const wanted = ids.map((id) => entries.find((entry) => entry.id === id && !entry.isFolder));
  if (!wanted.length || wanted.includes(undefined)) throw notFound("Um dos arquivos não existe mais no drive.");
  // One transaction for all files, so a failure at the third does not leave the first two
  // imported.
  return {
    files: context.transaction(() =>
      wanted.map((entry) =>
        storeFile(context, {
          fileName: entry!.name,
          contentType: entry!.type,
          base64Content: Buffer.from(entry!.content ?? "").toString("base64"),
        }),
      ),
    ),
  };
});
