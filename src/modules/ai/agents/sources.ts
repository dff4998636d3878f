/** What an agent may learn from: documents, typed texts and sites. */
import type { CheckSiteResponseJson, KnowledgeSourceJson, KnowledgeSourceTypeJson } from "#schema/ai/agent/agent_pb.js";

/** Characters that one source may have. */
export const SOURCE_LIMIT = 50_000;
export const MOST_SOURCES = 100;
export const documentExtensions = ["pdf", "txt", "md", "csv"] as const;

/**
 * The order matters: `kindOfSource` falls back on the second entry, the typed text.
 */
export const sourceKinds = [
  {
    type: "KNOWLEDGE_SOURCE_TYPE_DOCUMENT",
    text: "Documento",
    icon: "ri-file-text-line",
    hint: "PDF, texto ou planilha CSV, lido aqui mesmo",
  },
  {
    type: "KNOWLEDGE_SOURCE_TYPE_TEXT",
    text: "Texto",
    icon: "ri-edit-2-line",
    hint: "Respostas, regras e preços escritos por você",
  },
  {
    type: "KNOWLEDGE_SOURCE_TYPE_SITE",
    text: "Site",
    icon: "ri-global-line",
    hint: "O agente lê as páginas na versão atual",
  },
] as const satisfies readonly { type: KnowledgeSourceTypeJson; text: string; icon: string; hint: string }[];

/**
 * A missing or unknown type is shown as a typed text, so callers always get a kind.
 */
export const kindOfSource = (type?: string) => sourceKinds.find((kind) => kind.type === type) ?? sourceKinds[1];
export const isSite = ({ type }: KnowledgeSourceJson): boolean => type === "KNOWLEDGE_SOURCE_TYPE_SITE";

const grouped = (number: number) => number.toLocaleString("pt-BR");
const pagesText = (count: number) => `${grouped(count)} ${count === 1 ? "página" : "páginas"}`;

/**
 * Takes what follows the last dot, in small letters: "Tabela.PDF" gives "pdf". A name without a
 * dot, or ending in one, gives "".
 */
export const extensionOf = (fileName: string): string => (/\.([^.]+)$/.exec(fileName)?.[1] ?? "").toLowerCase();
/**
 * Judges by the name alone; the content is not looked at.
 */
export const isDocument = (fileName: string): boolean =>
  (documentExtensions as readonly string[]).includes(extensionOf(fileName));

/** "tabela_de-frete.pdf": "Tabela de frete" */
export function titleOf(fileName: string): string {
  // The extension goes first, while its dot still marks it. Underscores and hyphens then become
  // blanks, and runs of blanks shrink to one.
  const bare = fileName
    .replace(/\.[^.]+$/, "")
    .replace(/[_-]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  // Only the first letter is raised, the others stay as they were; the title is cut at 200
  // characters.
  return `${bare.charAt(0).toUpperCase()}${bare.slice(1)}`.slice(0, 200);
}

/** Why a document cannot become a source, or nothing. */
export function documentProblem(fileName: string, text: string): string {
  // Blanks do not count towards the 20 characters, so 19 letters among 50 blanks are still
  // refused.
  if (text.replace(/\s/g, "").length < 20)
    return `O documento ${fileName} não tem texto para ler. PDF escaneado é imagem: copie o texto dele e use "Adicionar texto".`;
  // Here blanks do count, since the limit is on the text as a whole: 50,000 characters pass and
  // 50,001 do not.
  if (text.length > SOURCE_LIMIT) {
    return `O documento ${fileName} tem ${grouped(text.length)} caracteres, e cada fonte aceita até ${grouped(SOURCE_LIMIT)}. Divida o documento ou adicione só a parte que interessa.`;
  }
  return "";
}

const isWholeAddress = (url: string): boolean => /^https:\/\//i.test(url) && Boolean(URL.parse(url)?.hostname);

export function sourceProblems(source: KnowledgeSourceJson): string[] {
  const { title = "", url = "", content = "" } = source;
  // A missing title does not end the checks, so it is reported together with what is wrong with
  // the address or text.
  const problems = title.trim() ? [] : ["Informe o título."];
  // Sites are judged by their address and return here; a `content` that they may carry is ignored.
  if (isSite(source))
    return isWholeAddress(url.trim()) ? problems : [...problems, "Informe o endereço completo, começando com https://"];
  // A text of blanks only counts as missing, however long it is, and is not measured against the
  // limit.
  if (!content.trim()) problems.push("Informe o texto.");
  else if (content.length > SOURCE_LIMIT) problems.push(`O texto passa de ${grouped(SOURCE_LIMIT)} caracteres.`);
  return problems;
}

export interface SiteNotice {
  kind: "ok" | "attention" | "error";
  text: string;
  suggestedUrl: string;
}

/**
 * Turns the result of a site check into one notice. The branches build on each other: each takes
 * for granted that those above did not apply, so their order must stay.
 */
export function siteNotice({
  reachable,
  indexUrl,
  indexPages = 0,
  pagesUsed = 0,
  suggestedUrl = "",
}: CheckSiteResponseJson): SiteNotice {
  // Without a third argument `suggestedUrl` is "", so only the two cases in which a wider address
  // could bring more pages pass one on.
  const notice = (kind: SiteNotice["kind"], text: string, url = "") => ({ kind, text, suggestedUrl: url });
  if (!reachable)
    return notice("error", "Não foi possível abrir este endereço. Confira se ele está certo e se o site é público.");
  if (!indexUrl) {
    return notice(
      "attention",
      "Este site não publica o índice para IA (llms.txt), então o agente lê só esta página. Com o índice, ele acha sozinho a página que trata de cada pergunta e enxerga as páginas novas, sem você cadastrar uma por uma. Peça a quem cuida do site para publicar o llms.txt na raiz.",
    );
  }
  // An index exists, but no page of it falls under this address. With 40 pages in the index the
  // text names "as 40 páginas" as what could be gained.
  if (!pagesUsed) {
    return notice(
      "attention",
      `Este endereço não está no índice para IA do site, então o agente lê só esta página. Com o endereço do site inteiro, ele usa as ${pagesText(indexPages)} do índice.`,
      suggestedUrl,
    );
  }
  // A part of the index is used, such as 12 of 40 pages.
  if (pagesUsed < indexPages) {
    return notice(
      "attention",
      `Com este endereço o agente usa ${grouped(pagesUsed)} das ${pagesText(indexPages)} do índice para IA do site: só as que começam por ele.`,
      suggestedUrl,
    );
  }
  // What remains is an index used in full, so there is nothing to suggest.
  return notice(
    "ok",
    `O site publica o índice para IA (llms.txt) com ${pagesText(indexPages)}. A cada pergunta o agente consulta a que trata do assunto, sempre na versão atual.`,
  );
}

/** A source in one line: its file name and length, or its address. */
export function sourceSummary(source: KnowledgeSourceJson): string {
  if (isSite(source)) return source.url ?? "";
  // A typed text has no file name, and the filter then drops it with its separator: "1.234
  // caracteres" instead of "tabela.pdf · 1.234 caracteres".
  return [source.fileName, `${grouped((source.content ?? "").length)} caracteres`].filter(Boolean).join(" · ");
}
