/*
 * Builds a receipt from one or several titles. personProblem tells whether the titles share a
 * person, referenteDasContas words what the receipt is for, and montaRecibo turns the print data
 * into a new receipt, shortening its reference with fitted. The functions only compute; nothing is
 * saved or shown here.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { toNumber } from "@/core/format/numbers";
import type { TitleKind } from "@/modules/titles/shared/kinds";
import { LONGEST_REFERENCE } from "@/modules/titles/shared/receiptFields";

/** Why these titles make no common receipt, or nothing. */
export function personProblem(titles: readonly ContasJson[]): { title: string; text: string } | undefined {
  // The id goes before the name, and titles with neither are left out. One person's title beside a
  // nameless one therefore still counts as a single person.
  const people = new Set(titles.map(({ pessoaId, pessoaNome }) => pessoaId || pessoaNome).filter(Boolean));
  if (people.size === 0) return { title: "Recibo", text: "As contas selecionadas não possuem pessoa vinculada." };
  if (people.size === 1) return undefined;
  return {
    title: "Recibo consolidado",
    text: "Selecione apenas contas da mesma pessoa para gerar um recibo consolidado.",
  };
}

function readData(data: unknown): Record<string, unknown> {
  // Print data may come as an object or as JSON text; null and text that cannot be parsed both
  // become an empty object, which leads to a blank receipt and not to an error.
  if (typeof data !== "string") return (data as Record<string, unknown> | null) ?? {};
  try {
    return (JSON.parse(data) as Record<string, unknown> | null) ?? {};
  } catch {
    return {};
  }
}

/** Of very many titles first the descriptions go, then the last numbers. */
export function fitted(reference: string, most = LONGEST_REFERENCE): string {
  if (reference.length <= most) return reference;
  // Removes a bracketed part only where a title ends, before ", " or at the end of the text;
  // brackets inside a title stay.
  const short = reference.replace(/ \([^()]*\)(?=, |$)/g, "");
  const rest = " e outras";
  // Cuts at a comma, so no number is halved. The ending takes 9 characters: with a limit of 2000
  // the comma is sought up to position 1991, and the result stays within 2000.
  return short.length <= most ? short : `${short.slice(0, short.lastIndexOf(",", most - rest.length))}${rest}`;
}

/** A new receipt from what the titles' receipt print holds. */
export function montaRecibo(printData: unknown, kind: TitleKind): ReciboJson & { referente: string } {
  const data = readData(printData);
  // Of a list of receipts only the first is used, and an empty list gives blank fields; without a
  // list the data itself is the receipt.
  const source = Array.isArray(data.recibos) ? ((data.recibos[0] as Record<string, unknown> | undefined) ?? {}) : data;
  // Missing and null members become empty text, which lets the receiver below fall back to the
  // person's name and then to a dash.
  const text = (member: string) => String(source[member] ?? "");
  return {
    tipo: kind === "pag" ? "p" : "r",
    pessoaId: text("pessoaId"),
    pessoaNome: text("pessoaNome"),
    pessoaCpfCnpj: text("pessoaCpfCnpj"),
    valor: toNumber(source.valor),
    ...(text("tipoMoeda") && { tipoMoeda: text("tipoMoeda") }),
    referente: fitted(text("referente")),
    recebidoPor: text("recebidoPor") || text("pessoaNome") || "—",
    dataHoraRegistro: new Date().toISOString(),
  };
}

/**
 * Names each title by its document number, else its description, else "S/N", as in "RECEB. CONTA
 * Nº 1234/1, RECEB. CONTA Nº S/N". The comma between them is where fitted may cut.
 */
export function referenteDasContas(titles: readonly ContasJson[], kind: TitleKind): string {
  const prefix = kind === "pag" ? "PAG. CONTA Nº" : "RECEB. CONTA Nº";
  return titles.map(({ numDocumento, descricao }) => `${prefix} ${numDocumento || descricao || "S/N"}`).join(", ");
}
