/** Data for the printed forms of notes. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formatCep, formatPhone } from "../../../src/core/format/text.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { chargedFor } from "../../../src/modules/nfe/shared/charged.ts";
import { modFreteOpcoes } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { makeReportFile, type ReportFile } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { statedAmounts } from "./document.ts";
import { issuerOf, issuerOn } from "./shared/issuer.ts";
import { danfeName, xmlOf } from "./shared/noteXml.ts";
import { readXmlFile } from "./shared/xmlFiles.ts";

export const reportKey = ({ tipo }: NfeJson): string => noteKind(tipo).report;

const line = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(", ");

/** Why the printed form is not valid as a document. */
function warningOf({ situacao, formaEmissao, tipo }: NfeJson): string {
  if (situacao === "AUTORIZADA" || situacao === "ACEITA") return "EMITIDA EM HOMOLOGAÇÃO - SEM VALOR FISCAL";
  if (noteKind(tipo).isConsumerNote && situacao === "PENDENTE" && formaEmissao === "9")
    return "EMITIDA EM CONTINGÊNCIA - SEM VALOR FISCAL";
  return `NOTA ${situacao} - SEM VALOR FISCAL`;
}

/** The price of each item after its own discount and surcharge, and the rest of both for the whole note. */
function chargedOf({ produtos = [], totalDesconto, totalOutrasDespesas }: NfeJson) {
  const rows = produtos.map(chargedFor);
  const of = (name: "discount" | "surcharge" | "charged") => rows.reduce((cents, row) => cents + row[name], 0);
  return {
    items: rows.map(({ charged }) => fromCents(charged)),
    subtotal: fromCents(of("charged")),
    desconto: fromCents(toCents(totalDesconto) - of("discount")),
    acrescimo: fromCents(toCents(totalOutrasDespesas) - of("surcharge")),
  };
}

/** A unit price with the decimals that it has: "7,283" for a litre of fuel. */
const unitText = (price: unknown) =>
  Number(price ?? 0).toLocaleString("pt-BR", { minimumFractionDigits: 2, maximumFractionDigits: 10 });

export function danfeData(context: Context, note: NfeJson) {
  const { isIncoming, isConsumerNote } = noteKind(note.tipo);
  const sent = isIncoming ? "" : readXmlFile(context.store, context.orgId, "sent", note.chave ?? "");
  const company = issuerOn(xmlOf(context, note) || sent, issuerOf(context), isIncoming ? "dest" : "emit");
  const own = {
    nome: company.nome,
    cpfCnpj: company.cnpj,
    ie: company.ie,
    endereco: line(company.endereco, company.numero, company.bairro),
    cidade: `${company.cidade} - ${company.uf}  CEP ${formatCep(company.cep)}`,
    telefone: formatPhone(company.telefone),
  };
  const { pessoa = {} } = note;
  const other = {
    nome: pessoa.nome || "CONSUMIDOR NÃO IDENTIFICADO",
    cpfCnpj: pessoa.cpfCnpj,
    ie: pessoa.ie,
    endereco: line(pessoa.endEndereco, pessoa.endNumero, pessoa.endBairro),
    cidade: pessoa.endCidade ? `${pessoa.endCidade} - ${pessoa.endUf}  CEP ${formatCep(pessoa.endCep)}` : "",
    telefone: formatPhone(pessoa.telefone),
  };
  const xml = isConsumerNote ? sent : "";
  const { rejeicoes: _1, eventos: _2, ...shown } = note;
  const { items, ...cobrado } = chargedOf(note);
  return {
    // The printed form shows 0 for missing values.
    valorIcmsBc: 0,
    valorIcms: 0,
    valorIcmsStBc: 0,
    valorIcmsSt: 0,
    valorIpi: 0,
    valorPis: 0,
    valorCofins: 0,
    valorIbs: 0,
    valorCbs: 0,
    subtotal: 0,
    total: 0,
    ...shown,
    obs: [...(note.informacoesFiscais ?? []), note.obs].filter(Boolean).join("\n"),
    emitente: isIncoming ? other : own,
    destinatario: isIncoming ? own : other,
    aviso: warningOf(note),
    operacao: note.tipoOperacao === "e" ? "0 - ENTRADA" : "1 - SAÍDA",
    numeroTexto: String(note.numero ?? "")
      .padStart(9, "0")
      .replace(/(...)(...)(...)/, "$1.$2.$3"),
    serieTexto: String(note.serie ?? 0).padStart(3, "0"),
    // Format the date here, so that it reads as in the signed document, wherever it is printed.
    emissaoData: formatDatetime(note.dataHoraEmissao, "DD/MM/YYYY"),
    emissaoTexto: formatDatetime(note.dataHoraEmissao, "DD/MM/YYYY HH:mm"),
    frete: modFreteOpcoes.find(({ value }) => value === note.transpModFrete)?.text ?? "",
    protocoloTexto: note.protocolo
      ? `${note.protocolo}  ${formatDatetime(note.dataHoraAutorizacao, "DD/MM/YYYY HH:mm")}`
      : "",
    qrCode: /<qrCode><!\[CDATA\[(.+?)\]\]>/.exec(xml)?.[1] ?? "",
    urlChave: /<urlChave>(.+?)</.exec(xml)?.[1] ?? "",
    cobrado,
    produtos: (note.produtos ?? []).map((item, index) => ({
      ...item,
      quantidade: statedAmounts(item).quantidade,
      valorCobrado: items[index],
      unitarioTexto: unitText(statedAmounts(item).valorUnitario),
      nome: [item.produtoNomeNfe || item.produtoNome, item.obs].filter(Boolean).join("\n"),
      cst: `${item.impostos?.icms?.origem ?? ""}${item.impostos?.icms?.cst ?? ""}`,
      icms: item.impostos?.icms,
      ipi: item.impostos?.ipi,
    })),
  };
}

/** Prints the same layout as on the screen. */
export const danfePdf = (context: Context, note: NfeJson): Promise<ReportFile> =>
  makeReportFile(context, {
    report: findReport(context, { modulo: reportKey(note) }),
    data: danfeData(context, note),
    format: "REPORT_FORMAT_PDF",
    name: danfeName(note),
  });
