/** The company's files as a list on the screen: names of their origins, filter, order and selection. */
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { getFileCategory } from "@/core/files/FileManagerService";
import { toDate } from "@/core/format/dates";

const origins: Record<string, string> = {
  estoque_produto: "Produtos",
  uploads: "Uploads",
  fotos_produtos_jpg: "Fotos Produtos",
  org_logo: "Logos",
  org_config: "Configurações",
  pedido: "Pedidos",
  ordem_servico: "Ordem de Serviço",
  contract: "Contratos",
  person: "Pessoas",
  user_avatar: "User Avatar",
  support_case: "Atendimento (anteriores)",
  support_case_attachments: "Atendimento",
  teamchat_attachments: "Chat interno",
};

/**
 * A file without `pathTable` counts as an upload, for the filter as well as for the label.
 */
export const originOf = ({ pathTable }: FileJson): string => pathTable || "uploads";

/**
 * A key without an entry is turned into words: "social_post_media" becomes "Social Post Media".
 * `key!` holds because an empty key has already found "uploads".
 */
export const originLabel = (key?: string): string =>
  origins[key || "uploads"] ??
  key!
    .replaceAll("_", " ")
    .replace(/(^|\s)(\p{L})/gu, (_, blank: string, letter: string) => blank + letter.toUpperCase());

export const nameOf = ({ name, fileName }: FileJson): string => name || fileName || "";

export interface LibraryFilter {
  category: string;
  origin: string;
  search: string;
  sort: string;
}

/**
 * A file for which `toDate` gives no date counts as 0, so it stands last under "newest" and first
 * under "oldest".
 */
const time = ({ createdAt }: FileJson) => toDate(createdAt)?.getTime() ?? 0;
const size = ({ fileSize = 0 }: FileJson) => fileSize;
/**
 * `numeric` compares runs of digits by value, so "nota 9" comes before "Nota 10".
 */
const collator = new Intl.Collator("pt-BR", { numeric: true });
const byName = (a: FileJson, b: FileJson) => collator.compare(nameOf(a), nameOf(b));

export const sortOptions = [
  { value: "newest", text: "Mais recentes" },
  { value: "oldest", text: "Mais antigos" },
  { value: "name_asc", text: "Nome (A–Z)" },
  { value: "name_desc", text: "Nome (Z–A)" },
  { value: "size_desc", text: "Maiores" },
  { value: "size_asc", text: "Menores" },
];

/**
 * The keys match the values in `sortOptions`; with any other key the files keep the order they
 * came in.
 */
const orders: Record<string, (a: FileJson, b: FileJson) => number> = {
  newest: (a, b) => time(b) - time(a),
  oldest: (a, b) => time(a) - time(b),
  name_asc: byName,
  name_desc: (a, b) => byName(b, a),
  size_desc: (a, b) => size(b) - size(a),
  size_asc: (a, b) => size(a) - size(b),
};

export function filterFiles(files: readonly FileJson[], { category, origin, search, sort }: LibraryFilter): FileJson[] {
  const text = search.toLowerCase();
  const found = files.filter(
    (file) =>
      (category === "all" || getFileCategory(file) === category) &&
      (!origin || originOf(file) === origin) &&
      (!text || nameOf(file).toLowerCase().includes(text) || (file.path ?? "").toLowerCase().includes(text)),
  );
  // `sort` works in place, but on the array that `filter` has just made, so the caller's `files`
  // stay as they were.
  return orders[sort] ? found.sort(orders[sort]) : found;
}

/** The selection after a click: alone, added with Ctrl, or with Shift everything from the last chosen one. */
export function selectFile(
  selection: readonly FileJson[],
  shown: readonly FileJson[],
  file: FileJson,
  { ctrl = false, shift = false } = {},
): FileJson[] {
  // Compares ids, not objects, so a selection still matches after the list has been loaded anew.
  const isChosen = (other: FileJson) => selection.some(({ id }) => id === other.id);
  // Ctrl goes first, so it decides when both keys are held.
  if (ctrl) return isChosen(file) ? selection.filter(({ id }) => id !== file.id) : [...selection, file];
  if (shift && selection.length) {
    const place = (wanted: FileJson) => shown.findIndex(({ id }) => id === wanted.id);
    // Sorting the two places lets the range run upwards as well as downwards: a last choice at 4
    // and a click at 1 give 1 to 4.
    const [from, to] = [place(selection.at(-1)!), place(file)].sort((a, b) => a - b);
    // A last chosen file that is no longer shown has place -1, and the range then starts at 0.
    // Files already chosen are left out of the range so that none appears twice.
    return [...selection, ...shown.slice(Math.max(from!, 0), to! + 1).filter((other) => !isChosen(other))];
  }
  // A click on the only chosen file clears the selection; a click on one of several narrows it to
  // that one.
  return selection.length === 1 && isChosen(file) ? [] : [file];
}

/** "3 arquivos excluídos." */
export const countOf = (count: number, what: string): string =>
  `${count} arquivo${count > 1 ? "s" : ""} ${what}${count > 1 ? "s" : ""}.`;
