/** What the code of an operation tells by itself. */
import type { CfopJson } from "#schema/cfop/cfop_pb.js";
import { fold } from "../../../core/format/text.ts";
import { isConsumerIn, substituting, type TaxBuyer, usesUp, withheld } from "./itemTaxes.ts";

export const operations = [
  { value: "venda", text: "Venda" },
  { value: "devolucao", text: "Devolução" },
  { value: "retorno", text: "Retorno" },
  { value: "transferencia", text: "Transferência" },
  { value: "remessa", text: "Remessa" },
  { value: "anulacao", text: "Anulação" },
];

const kinds: [string, RegExp][] = [
  ["anulacao", /^Anulação/i],
  ["devolucao", /^Devolução|decorrente de devolução/i],
  ["retorno", /^Retorno/i],
  ["transferencia", /^Transferência/i],
  ["remessa", /^(Remessa|Entrada de (bonificação|amostra|embalagens|mercadoria (ou bem )?recebid))/i],
  ["venda", /^(Venda|Fornecimento|Prestação|Industrialização efetuada para)/i],
];

/** What a description says of the operation, or what somebody has typed as a note's; nothing where it begins otherwise. */
export const operationOf = (text = ""): string => kinds.find(([, words]) => words.test(text.trim()))?.[0] ?? "";

/** Codes of plain sales, and of what no company of goods does: energy, transport and fuels. */
const plainSales = /^5(10[1-6]|40[1-5]|[236]\d\d)$/;

/** The codes that the official table describes in the words of a nature, such as "Bonificação"; none where plain sales are called so too. */
export function codesNamed(nature = "", table: readonly { code: string; description: string }[]): string[] {
  const words = fold(nature).match(/[a-z]{5,}/g) ?? [];
  const isNamed = ({ description }: { description: string }) =>
    words.every((word) => ` ${fold(description)}`.includes(` ${word.slice(0, 6)}`));
  const named = words.length ? table.filter((row) => row.code.startsWith("5") && isNamed(row)) : [];
  const codes = named.map(({ code }) => code);
  return codes.some((code) => plainSales.test(code)) ? [] : codes;
}

/** Sales at the counter, returns of them, and sales of fuels. */
const consumerCodes = new Set(["5101", "5102", "5103", "5104", "5115", "5405", "5656", "5667", "5933"]);

/** A row of the standard table from code and description. */
export function describeCfop(codigo: string, descricao: string): CfopJson {
  const kind = operationOf(descricao);
  const [group] = codigo;
  const isTransport = /serviço de transporte/i.test(descricao);
  const isCommunication = /serviço de comunicação/i.test(descricao);
  const isTransportSale = isTransport && kind === "venda";
  return {
    codigo,
    descricao,
    categoria: "123".includes(group) ? "Entrada" : "Saída",
    tipoOperacao: kind,
    foraDoEstado: group === "2" || group === "6",
    operacaoComExterior: group === "3" || group === "7",
    validoNfe: !isTransportSale && !isCommunication,
    validoNfce: consumerCodes.has(codigo),
    validoCte: isTransportSale,
    validoCteOs: isTransportSale,
    validoServicoComunicacao: isCommunication,
    validoRetencaoIcmsTransporte:
      /contribuinte substituto em relação ao serviço de transporte|retenção do imposto/i.test(descricao),
    validoDevolucao: kind === "devolucao",
    validoRetornoMercadoria: kind === "retorno",
    validoTransferencia: kind === "transferencia",
    validoVenda: kind === "venda",
    validoAnulacao: kind === "anulacao",
    validoRemessa: kind === "remessa",
    validoOperacaoCombustivel: /combustíveis/i.test(descricao),
  };
}

/** Whether goods come in under this code because the company has bought them. */
export const buysGoods = (cfop = ""): boolean => /^[123](1[0-2]\d|40[1367]|55[16]|65[123])$/.test(cfop);

/** Whether goods leave under this code because somebody has bought them. */
export const sellsGoods = (cfop = ""): boolean => /^[567](1[0-2]\d|40[1-5]|65[1-6])$/.test(cfop);

/** Codes that are not the same in the other groups. */
const elsewhere: Record<string, string> = { "5405": "6404", "5667": "6656" };
const toConsumers: Record<string, string> = { "5101": "6107", "5102": "6108" };
/** Goods that the company sells under substitution, to somebody who sells nothing on. */
const untaxedFurther: Record<string, string> = { "5401": "5101", "5403": "5102" };
/** Goods whose tax is charged in full, though it is withheld or substituted within the state. */
const taxedToConsumers: Record<string, string> = { "5401": "6107", "5403": "6108", "5405": "6108" };
const abroad: Record<string, string> = {
  "5401": "7101",
  "5403": "7102",
  "5405": "7102",
  "5655": "7654",
  "5656": "7654",
};

/** The CFOP of a sale, from the one that the profile names for sales within the state, and the code under which ICMS is charged. */
export function saleCfop(within: string | undefined, uf: string, buyer: TaxBuyer, icmsCst = ""): string {
  if (!within?.startsWith("5")) return within ?? "";
  const to = buyer.uf || uf;
  if (to === uf) {
    // Fuel for the vehicle of somebody from elsewhere.
    if (within === "5656" && (buyer.home || uf) !== uf) return "5667";
    return (usesUp(buyer) && !substituting.has(icmsCst) && untaxedFurther[within]) || within;
  }
  const same = (group: string) => group + within.slice(1);
  if (to === "EX") return abroad[within] ?? same("7");
  if (isConsumerIn(to, uf, buyer)) {
    const code = toConsumers[within] ?? (withheld.has(icmsCst) ? undefined : taxedToConsumers[within]);
    if (code) return code;
  }
  // Withheld on the way in, and charged again for the buyer's state.
  if (within === "5405" && substituting.has(icmsCst)) return "6403";
  return elsewhere[within] || same("6");
}
