/** Legal texts: converts blocks into numbered clauses, and fills in the data of a record. */
import type { LegalDocumentJson } from "#schema/legaldocs/documents_pb.js";
import type {
  LegalBlockJson,
  PartyJson,
  PreviewIssueJson,
  VariableFormatJson,
  VariableGroupJson,
} from "#schema/legaldocs/text_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { formatDocument, formatPhone } from "../../../src/core/format/text.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { amountInWords, numberInWords } from "../../../src/core/money/words.ts";
import { rhythmText } from "../../../src/modules/orders/shared/recurrence.ts";
import type { Context } from "../../core/context.ts";
import { pick } from "../../core/pick.ts";
import { orders, permittedTypes } from "../orders/shared/orders.ts";

export type Values = Record<string, string>;

// --- Data

/** Kinds of values that can be written in words; all others are plain text. */
type Kind = "money" | "number" | "date" | "typed";
/**
 * Filled by group() while the module loads, and read by written(). A variable that is declared
 * without a kind, or in no group, therefore cannot be written in words.
 */
const kinds = new Map<string, Kind>();

/**
 * Turns short tuples into a group of variables and, as a side effect, registers their kinds. The
 * prefix becomes part of each key: "pessoa" and "nome" give "pessoa.nome". Unless the user types
 * the value, valuesFor must set the same key.
 */
const group = (
  label: string,
  prefix: string,
  items: [key: string, label: string, example: string, kind?: Kind][],
): VariableGroupJson => ({
  label,
  items: items.map(([name, text, example, kind]) => {
    const key = `${prefix}.${name}`;
    if (kind) kinds.set(key, kind);
    const suited = [...(kind ? ["extenso"] : []), "maiusculas"];
    return { key, label: text, example, typed: kind === "typed", formats: suited };
  }),
});
const person = group("Cliente", "pessoa", [
  ["nome", "Nome", "Café da Esquina Ltda"],
  ["documento", "CPF ou CNPJ", "12.345.678/0001-95"],
  ["endereco", "Endereço", "Rua das Flores, 10, Belo Horizonte/MG"],
  ["email", "E-mail", "contato@cafe.example"],
  ["telefone", "Telefone", "(31) 98888-7777"],
]);
const company = group("Empresa", "empresa", [
  ["nome", "Nome", "Empório Serra Azul"],
  ["documento", "CNPJ", "12.345.678/0001-95"],
  ["cidade", "Cidade", "Belo Horizonte"],
]);
const order = group("Documento", "documento", [
  ["numero", "Número", "1024", "number"],
  ["valor", "Valor", "R$ 310,00", "money"],
  ["itens", "Itens", "1 Assinatura de café"],
  ["data", "Data", "10/03/2027", "date"],
]);
/**
 * The number has no kind here, unlike that of a document: a contract may be called "A-001", which
 * cannot be written in words.
 */
const contract = group("Contrato", "contrato", [
  ["numero", "Número do contrato", "A-001"],
  ["valor", "Valor de um ciclo", "R$ 310,00", "money"],
  ["inicio", "Início", "10/03/2027", "date"],
  ["recorrencia", "Periodicidade", "mensal"],
  ["vencimento", "Vencimento", "10/04/2027", "date"],
]);
/**
 * No record supplies the typed ones. They reach the text through the `typed` argument of
 * valuesFor, and stay placeholders until somebody enters them.
 */
const general = group("Geral", "geral", [
  ["hoje", "Data de hoje", "10/03/2027", "date"],
  ["foro", "Foro", "Belo Horizonte/MG", "typed"],
  ["prazo", "Prazo", "12 meses", "typed"],
  ["objeto", "Objeto", "fornecimento de café", "typed"],
  ["multa", "Multa por rescisão", "10%", "typed"],
]);

/**
 * With no type, or with "pessoa", only the person, the company and the general values apply.
 * "contrato" offers both the contract and its document, so it gives the longest list, on which
 * resolve relies for its labels.
 */
export const groupsOf = (sourceType = ""): VariableGroupJson[] => [
  person,
  company,
  ...(sourceType === "contrato" ? [contract] : []),
  ...(sourceType && sourceType !== "pessoa" ? [order] : []),
  general,
];
export const formats: VariableFormatJson[] = [
  { key: "extenso", label: "Por extenso" },
  { key: "maiusculas", label: "Em maiúsculas" },
];

const rhythms: Record<string, string> = { DAILY: "diária", WEEKLY: "semanal", MONTHLY: "mensal", YEARLY: "anual" };

/** Data of the record; empty if the user may not read it. `isCheck`: they are only compared, and shown to nobody. */
export function valuesFor(
  context: Context,
  { sourceType = "", recordId = "" }: { sourceType?: string; recordId?: string },
  typed: Values = {},
  isCheck = false,
): Values {
  const org = context.orgs.find(context.orgId);
  const order = recordId && sourceType !== "pessoa" ? orders(context).find(recordId) : undefined;
  // An order of a type that the user may not see is treated as if it did not exist. Its person is
  // then not looked up either.
  const found = order && (isCheck || permittedTypes(context).includes(order.tipo ?? "")) ? order : undefined;
  const personId = sourceType === "pessoa" ? recordId : found?.pessoa?.id;
  // The person needs a permission of its own. Without it, name, document, address and contacts can
  // still come from the copy that the order holds.
  const known =
    personId && (isCheck || context.can("cadastros.pessoa.consulta"))
      ? context.records(PersonSchema).find(personId)
      : undefined;
  const [address] = known?.address ?? [];
  // One address is taken as a whole: the order's if it has a street, else the first of the person.
  // Mixing them could join the street of one with the city of the other.
  const place = found?.pessoa?.endEndereco
    ? [
        found.pessoa.endEndereco,
        found.pessoa.endNumero,
        found.pessoa.endBairro,
        found.pessoa.endCidade,
        found.pessoa.endUf,
      ]
    : [address?.address, address?.number, address?.neighborhood, address?.city, address?.state];
  // What was agreed on since the cycle was paid counts for all that come.
  const change = found?.contract?.servicesChange;
  // An agreed change replaces type and increment of the rhythm together. Without a new type both
  // stay as in the contract, so that a new increment is not paired with an old type.
  const terms = found?.contract && {
    ...found.contract,
    ...(change?.recurrenceType && pick(change, ["recurrenceType", "recurrenceIncrement"])),
  };
  const day = (moment?: string) => (moment ? dayText(dayOf(moment)) : "");
  // Empty strings fall through to the next source because of `||`. The person's record wins for
  // name and document, the order for e-mail and phone. In "contrato.valor", a newTotal of 0 is
  // kept by `??`, whereas a fullPeriodTotal of 0 gives way to the order's total.
  const values: Values = {
    "pessoa.nome": known?.name || found?.pessoa?.nome || "",
    "pessoa.documento": formatDocument(known?.cpfCnpj || found?.pessoa?.cpfCnpj || ""),
    "pessoa.endereco": place.filter(Boolean).join(", "),
    "pessoa.email": found?.pessoa?.email || known?.contacts?.find(({ email }) => email)?.email || "",
    "pessoa.telefone": formatPhone(found?.pessoa?.telefone || known?.contacts?.find(({ phone }) => phone)?.phone || ""),
    "empresa.nome": org?.name ?? "",
    "empresa.documento": formatDocument(org?.cpfCnpj ?? ""),
    "empresa.cidade": org?.endCidade ?? "",
    "documento.numero": String(found?.numero ?? ""),
    "documento.valor": found ? formataDinheiro(found.valorTotal) : "",
    "documento.data": day(found?.createdAt),
    "documento.itens": [
      ...(found?.produtos ?? []).map(({ quantidade, nome }) => `${quantidade} ${nome}`),
      ...(found?.servicos ?? []).map(({ quantidade, servicoNome }) => `${quantidade} ${servicoNome}`),
    ].join("; "),
    "contrato.numero": terms?.number ?? "",
    "contrato.valor": terms ? formataDinheiro(change?.newTotal ?? (terms.fullPeriodTotal || found!.valorTotal)) : "",
    "contrato.inicio": day(terms?.startDate),
    "contrato.recorrencia":
      Number(terms?.recurrenceIncrement) > 1 ? rhythmText(terms!) : (rhythms[terms?.recurrenceType ?? ""] ?? ""),
    "contrato.vencimento": day(terms?.dueDate),
    "geral.hoje": dayText(today()),
  };
  // Blank values are dropped before the object is built. A typed value thus replaces that of the
  // record under the same key, but a typed blank does not erase it.
  return Object.fromEntries([...Object.entries(values), ...Object.entries(typed)].filter(([, value]) => value.trim()));
}

/** Data for a document's text: current ones of the record, or those stored with the approval. */
export const dataOf = (
  context: Context,
  { source, values, approvedValues }: LegalDocumentJson,
): Record<string, string> =>
  Object.keys(approvedValues ?? {}).length
    ? approvedValues!
    : valuesFor(context, { sourceType: source?.type, recordId: source?.id }, values);

/**
 * Reads "{{ geral.prazo | extenso }}" as key "geral.prazo" and format "extenso"; the format is
 * optional. The pattern is global and shared: replace and matchAll start afresh, while test or
 * exec would carry lastIndex over to the next text.
 */
const TOKEN = /\{\{\s*([\p{L}\d_.]+)(?:\s*\|\s*([a-z]+))?\s*\}\}/gu;

/** Writes a value in words: "doze meses", "dez por cento", "vinte e cinco de dezembro de 2026"; nothing if that is not possible. */
function inWords(value: string, kind: Kind | undefined): string | undefined {
  const text = value.trim();
  const [, day, month, year] = /^(\d{2})\/(\d{2})\/(\d{4})$/.exec(text) ?? [];
  if (day && (kind === "date" || kind === "typed")) {
    // The first day in UTC, formatted in UTC, gives the same month in whatever time zone the
    // server runs; local time could fall back into the month before.
    const name = new Date(Date.UTC(2000, Number(month) - 1)).toLocaleDateString("pt-BR", {
      month: "long",
      timeZone: "UTC",
    });
    return `${day === "01" ? "primeiro" : numberInWords(Number(day))} de ${name} de ${year}`;
  }
  // "R$ 1.250,50" gives the symbol, whole "1.250" and decimals "50"; "12 meses" gives whole "12"
  // and rest " meses". Text that begins otherwise leaves whole empty, and the value cannot be
  // written in words.
  const [, symbol, whole = "", decimals, percent, rest = ""] =
    /^(R\$\s*)?(\d{1,3}(?:\.\d{3})+|\d+)(?:,(\d+))?(?:\s*(%))?(.*)$/s.exec(text) ?? [];
  const number = Number(whole.replaceAll(".", ""));
  if (!whole || !kind || kind === "date") return undefined;
  if (symbol || kind === "money") return `${amountInWords(toCents(`${number}.${decimals ?? 0}`))}${rest}`;
  if (percent) {
    // Decimals are read digit by digit, so "2,05%" keeps its zero: two, comma, zero, five.
    const part = decimals ? ` vírgula ${[...decimals].map((digit) => numberInWords(Number(digit))).join(" ")}` : "";
    return `${numberInWords(number)}${part} por cento${rest}`;
  }
  // Accept "12 meses", but no number of a house or paragraph.
  if (decimals || !/^(\s+\p{L}.*)?$/su.test(rest)) return undefined;
  // Some Portuguese numbers have a gender: "2 meses" needs "dois", but "2 semanas" needs "duas".
  // The rest still has its leading space.
  return `${numberInWords(number, isFeminine(rest))}${rest}`;
}
const isFeminine = (noun: string) => /^\s+(semana|hora|parcela|presta|vez|di[áa]ria|quinzena|unidade|cota)/i.test(noun);

/** Formats a value; nothing if the format does not fit it. */
function written(value: string, key: string, format = ""): string | undefined {
  if (format === "maiusculas") return value.toUpperCase();
  return format === "extenso" ? inWords(value, kinds.get(key)) : value;
}

const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };
/**
 * Must run before marks become tags, or it would escape the tags too. It leaves asterisks and plus
 * signs alone, which the marks need.
 */
const safe = (text: string) => text.replace(/[&<>"']/g, (character) => escapes[character]!);

// --- Numbering

const roman = (number: number): string =>
  [
    [100, "C"],
    [90, "XC"],
    [50, "L"],
    [40, "XL"],
    [10, "X"],
    [9, "IX"],
    [5, "V"],
    [4, "IV"],
    [1, "I"],
  ].reduce<[string, number]>(
    ([text, rest], [value, letters]) => [
      text + String(letters).repeat(Math.floor(rest / Number(value))),
      rest % Number(value),
    ],
    ["", number],
  )[0];

export interface Line {
  id: string;
  kind: "clause" | "heading" | "text" | "table";
  /** Number of a clause, such as "CLÁUSULA 1ª". */
  number: string;
  title: string;
  text: string;
  depth: number;
  rows: string[][];
}

/** The numbered lines of a text, from top to bottom. */
export function linesOf(blocks: readonly LegalBlockJson[], depth = 0, counter = { clause: 0 }): Line[] {
  // Paragraphs and items start again under each parent, as these counters belong to one call.
  // Clauses share the counter object that is handed down, so they go on counting through all
  // levels.
  let [paragraphs, items] = [0, 0];
  // Includes the unnumbered ones: a numbered paragraph next to an unnumbered one is "§ 1º" and not
  // "Parágrafo único".
  const all = blocks.filter(({ type }) => type === "BLOCK_TYPE_PARAGRAPH").length;
  return blocks.flatMap((block): Line[] => {
    const { id = "", type, title = "", text = "", children = [], rows = [], unnumbered } = block;
    let number = "";
    if (type === "BLOCK_TYPE_CLAUSE" && !unnumbered) number = `CLÁUSULA ${++counter.clause}ª`;
    if (type === "BLOCK_TYPE_PARAGRAPH" && !unnumbered) number = all === 1 ? "Parágrafo único" : `§ ${++paragraphs}º`;
    if (type === "BLOCK_TYPE_ITEM" && !unnumbered) number = roman(++items);
    const kind =
      type === "BLOCK_TYPE_TABLE"
        ? "table"
        : type === "BLOCK_TYPE_HEADING"
          ? "heading"
          : type === "BLOCK_TYPE_CLAUSE"
            ? "clause"
            : "text";
    // A block comes before its children, which keeps the lines in reading order and matches the
    // clause numbers, taken by the parent first.
    return [
      { id, kind, number, title, text, depth, rows: rows.map(({ cells = [] }) => cells) },
      ...linesOf(children, depth + 1, counter),
    ];
  });
}

/** Marks for bold, underlined and italic text, which may be nested. */
const marks = [
  [/\*\*((?:[^*\n]|\*(?!\*)|\*(?=\*\*(?!\*)))+)\*\*(?!\*)/g, "b"],
  [/\+\+((?:[^+\n]|\+(?!\+))+)\+\+/g, "u"],
  [/\*([^*\n]+)\*/g, "i"],
] as const;

const partyNames: Record<string, string> = {
  PARTY_ROLE_CONTRACTOR: "Contratante",
  PARTY_ROLE_CONTRACTED: "Contratada",
  PARTY_ROLE_WITNESS: "Testemunha",
  PARTY_ROLE_GUARANTOR: "Fiador",
  PARTY_ROLE_OTHER: "Outro",
};
export const partyText = ({ role, name = "", document = "", address = "" }: PartyJson): string =>
  [
    `${(partyNames[role ?? ""] ?? "Parte").toUpperCase()}: ${name}`,
    document && `CPF/CNPJ ${formatDocument(document)}`,
    address,
  ]
    .filter(Boolean)
    .join(", ");

/** The values that the text uses. */
export function namedIn(blocks: readonly LegalBlockJson[], values: Values): Values {
  // Searching the JSON finds the placeholders of titles, table cells and nested children at once,
  // without walking the tree.
  const text = JSON.stringify(blocks);
  const keys = new Set([...text.matchAll(TOKEN)].map(([, key]) => key!));
  return Object.fromEntries(Object.entries(values).filter(([key]) => keys.has(key)));
}

interface Resolved {
  lines: Line[];
  issues: PreviewIssueJson[];
}

/** Fills in the values. Missing ones stay as placeholders, and are listed. */
export function resolve(blocks: readonly LegalBlockJson[], values: Values): Resolved {
  const issues: PreviewIssueJson[] = [];
  const labels = new Map(
    groupsOf("contrato").flatMap(({ items = [] }) => items.map(({ key = "", label = "" }) => [key, label] as const)),
  );
  const lines = linesOf(blocks).map((line) => {
    const fill = (text: string) =>
      text.replace(TOKEN, (token, key: string, format?: string) => {
        // There are three outcomes: text that fits; a value that the format cannot express, which
        // is printed as it is and reported; and a missing value, which leaves the placeholder in
        // place.
        const text = values[key] && written(values[key], key, format);
        if (text) return text;
        if (values[key]) {
          issues.push({
            blockId: line.id,
            key: `${key}|${format}`,
            text: `"${labels.get(key) ?? key}" não se escreve por extenso`,
          });
          return values[key];
        }
        if (!issues.some((issue) => issue.blockId === line.id && issue.key === key))
          issues.push({
            blockId: line.id,
            key,
            text: labels.has(key) ? `Falta: ${labels.get(key)}` : `O dado "${key}" não existe`,
          });
        return token;
      });
    // Looks at the raw line: a clause that holds just a placeholder is not empty, whereas one with
    // nothing but children is reported.
    if (line.kind === "clause" && !line.title.trim() && !line.text.trim())
      issues.push({ blockId: line.id, key: "", text: `${line.number || "Cláusula"} sem texto` });
    return { ...line, title: fill(line.title), text: fill(line.text), rows: line.rows.map((cells) => cells.map(fill)) };
  });
  return { lines, issues };
}

/** Whether an approved text says something else than its record by now. */
export function isOutdated(
  context: Context,
  { blocks = [], source, values, approvedValues = {} }: LegalDocumentJson,
): boolean {
  // With isCheck, as a user without access would otherwise compare against blanks and see a change
  // where there is none.
  const now = valuesFor(context, { sourceType: source?.type, recordId: source?.id }, values, true);
  const said = (data: Values) => JSON.stringify(resolve(blocks, data).lines);
  // Today's date is taken from the approval; otherwise a text that names it would be outdated the
  // next day. Comparing filled lines also means that a changed value matters only if the text uses
  // it.
  return said(approvedValues) !== said({ ...now, "geral.hoje": approvedValues["geral.hoje"] ?? "" });
}

export function asHtml({ lines }: Resolved, parties: readonly PartyJson[]): string {
  // Line breaks become tags last, because the patterns for the marks stop at "\n" and so do not
  // reach across lines.
  const marked = (text: string) =>
    marks.reduce((html, [mark, tag]) => html.replace(mark, `<${tag}>$1</${tag}>`), safe(text)).replaceAll("\n", "<br>");
  const head = parties.map((party) => `<p><b>${safe(partyText(party))}</b></p>`);
  return [
    ...head,
    ...lines.map(({ kind, number, title, text, depth, rows }) => {
      if (kind === "table")
        return `<table border="1" cellpadding="6" cellspacing="0">${rows.map((cells, index) => `<tr>${cells.map((cell) => (index ? `<td>${marked(cell)}</td>` : `<th>${marked(cell)}</th>`)).join("")}</tr>`).join("")}</table>`;
      if (kind === "heading") return `<h3>${marked(title || text)}</h3>`;
      const head = [number, marked(title)].filter(Boolean).join(" – ");
      return kind === "clause"
        ? `<h4>${head}</h4>${text ? `<p>${marked(text)}</p>` : ""}`
        : `<p class="depth-${Math.min(depth, 3)}">${head ? `<b>${head}</b> ` : ""}${marked(text)}</p>`;
    }),
  ].join("\n");
}

/** Removes formatting marks, which the printed page does not support. */
export const plain = (text: string): string => marks.reduce((result, [mark]) => result.replace(mark, "$1"), text);
