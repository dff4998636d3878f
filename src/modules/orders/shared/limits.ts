/** What a seller may do to a price before somebody else has to agree. Grids and gateway judge by the same rules. */
import type { VendasJson } from "#schema/config/sales_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { LiberacaoJson, LinhaLiberadaJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { VendedorJson } from "#schema/person/person_pb.js";
import { fromCents, lineTotal, round, toCents, type Cents } from "../../../core/money/money.ts";
import { productIdOf } from "../../products/shared/productIdOf.ts";
import { isLent } from "./lent.ts";
import { hasPumpsPrice } from "./pumped.ts";
import { sellersDiscount } from "./totals.ts";

/** Who may sell for another price than that of the register. */
export const PRICE_RIGHT = "vendas.pedido.preco";
/** Who may agree to discounts and prices beyond the limits. */
export const DISCOUNT_RIGHT = "vendas.pedido.desconto_pedido";
/** Who may say what somebody earns with a line, in place of his usual rate. */
export const COMMISSION_RIGHT = "vendas.pedido.comissao";

/** Percents; 0 is no limit. */
export interface PriceLimits {
  desconto: number;
  /** How far below and above the table a price may lie. */
  abaixo: number;
  acima: number;
}

/** The seller's own limit where he has one, else the company's. */
export function limitsOf(sales: VendasJson | undefined, seller: VendedorJson | undefined): PriceLimits {
  const own = (value: unknown, company: unknown) => (Number(value ?? 0) > 0 ? Number(value) : Number(company ?? 0));
  return {
    desconto: own(seller?.descontoMaximo, sales?.descontoMaximo),
    abaixo: sales?.variacaoPrecoExigeLiberacao ? own(seller?.limiteVariacaoPrecoMin, sales.limiteVariacaoPrecoMin) : 0,
    acima: sales?.variacaoPrecoMaxExigeLiberacao
      ? own(seller?.limiteVariacaoPrecoMax, sales.limiteVariacaoPrecoMax)
      : 0,
  };
}

const stricter = (a: number, b: number): number => (a > 0 && b > 0 ? Math.min(a, b) : Math.max(a, b));

/** The stricter of what two people may do. */
export const lowerOf = (a: PriceLimits, b: PriceLimits): PriceLimits => ({
  desconto: stricter(a.desconto, b.desconto),
  abaixo: stricter(a.abaixo, b.abaixo),
  acima: stricter(a.acima, b.acima),
});

/** The limits that a document keeps, else those of the company. */
export const limitsOfOrder = ({ limites }: PedidoJson, sales: VendasJson | undefined): PriceLimits =>
  limites
    ? {
        desconto: Number(limites.desconto ?? 0),
        abaixo: Number(limites.abaixo ?? 0),
        acima: Number(limites.acima ?? 0),
      }
    : limitsOf(sales, undefined);

type WithShares = Pick<PedidoJson, "descontoAplicado" | "cupomAplicado">;

/** A line of goods or of services, by the names of the former. */
export interface SoldLine extends PedidoProdutoJson {
  isService?: boolean;
}

const soldService = ({ servicoId, servicoNome, subtotal, total, ...line }: PedidoServicoJson): SoldLine => ({
  ...(line as PedidoProdutoJson),
  produtoId: servicoId,
  nome: servicoNome,
  valorSubtotal: subtotal,
  valorTotal: total,
  isService: true,
});

export const soldLines = ({ produtos = [], servicos = [] }: PedidoJson): SoldLine[] => [
  ...produtos,
  ...servicos.map(soldService),
];

/** What the seller gave away of a line himself; the shares of coupons and discount rules are not his. */
function ownDiscount(line: SoldLine, order: WithShares): Cents {
  const named = [...(order.descontoAplicado?.itens ?? []), ...(order.cupomAplicado?.itens ?? [])]
    .filter(({ itemId, servico }) => itemId === line.id && Boolean(servico) === Boolean(line.isService))
    .reduce((sum, { valor }) => sum + toCents(valor), 0);
  // A merged document has the lines of several, and names no single rule.
  const shares = toCents(line.descontoRegras) || named;
  return Math.max(0, toCents(line.descontoValor) - shares);
}

// Cut, not rounded: 10% off must not count as more than 10%.
const percentCut = (part: Cents, whole: Cents): number => (whole ? Math.floor((part * 10000) / whole) / 100 : 0);

/** What the seller gave away of a line himself, in percent of the line. */
export const descontoManual = (line: SoldLine, order: WithShares): number =>
  percentCut(ownDiscount(line, order), toCents(line.valorSubtotal));

/** By how many percent a price lies off that of the table, or below the cost of what has no price there. */
export function variacaoDePreco({
  valorUnitario = 0,
  valorUnitarioOriginal = 0,
  custoUnitario = 0,
}: Pick<PedidoProdutoJson, "valorUnitario" | "valorUnitarioOriginal" | "custoUnitario">): number {
  const table = Number(valorUnitarioOriginal) || Math.max(Number(custoUnitario), Number(valorUnitario));
  return table > 0 ? round(((Number(valorUnitario) - table) / table) * 100) : 0;
}

/** By how many percent the price lies outside what is allowed; 0 inside. */
export function desvioDePreco(line: PedidoProdutoJson, { abaixo, acima }: PriceLimits): number {
  // A rent is no price of the table.
  if (isLent(line)) return 0;
  const deviation = variacaoDePreco(line);
  const limit = deviation > 0 ? acima : abaixo;
  return limit > 0 && Math.abs(deviation) > limit ? deviation : 0;
}

/** The largest of each that an order holds outside its limits; 0 where nothing has to be released. */
export interface Excess {
  desconto: number;
  abaixo: number;
  acima: number;
}

const none: Excess = { desconto: 0, abaixo: 0, acima: 0 };
const largestOf = (a: Excess, b: Excess): Excess => ({
  desconto: Math.max(a.desconto, b.desconto),
  abaixo: Math.max(a.abaixo, b.abaixo),
  acima: Math.max(a.acima, b.acima),
});
const beyond = (percent: number, limit: number): number => (limit > 0 && percent > limit ? percent : 0);

/** What a line costs less than by the table. */
const belowTable = (line: SoldLine): Cents => {
  const { valorUnitario, valorUnitarioOriginal, quantidade } = line;
  return isLent(line)
    ? 0
    : Math.max(0, lineTotal(valorUnitarioOriginal, quantidade) - lineTotal(valorUnitario, quantidade));
};

/** A lower price and a discount on it, each within its limit, take off more together than either may: the percentage then. */
function stacked(discount: Cents, below: Cents, subtotal: Cents, { desconto, abaixo }: PriceLimits): number {
  if (!discount || !below || !desconto || !abaixo) return 0;
  return beyond(percentCut(discount + below, subtotal + below), Math.max(desconto, abaixo));
}

function excessOfLine(line: SoldLine, order: WithShares, limits: PriceLimits): Excess {
  if (hasPumpsPrice(line)) return none;
  const deviation = desvioDePreco(line, limits);
  return {
    desconto:
      beyond(descontoManual(line, order), limits.desconto) ||
      stacked(ownDiscount(line, order), belowTable(line), toCents(line.valorSubtotal), limits),
    abaixo: Math.max(0, -deviation),
    acima: Math.max(0, deviation),
  };
}

/** The discount on the whole document, as far as the seller gave it. */
const general = (order: PedidoJson) => ({
  cents: sellersDiscount(order),
  percent: percentCut(sellersDiscount(order), toCents(order.valorSubtotal)),
});

/** The seller's discounts on document and lines in percent: each may lie within the limit, and both together beyond it. */
function together(order: PedidoJson, lines: readonly SoldLine[], limits: PriceLimits): number {
  const { cents } = general(order);
  if (!cents) return 0;
  const own = lines.filter((line) => !hasPumpsPrice(line));
  const inAll = (of: (line: SoldLine) => Cents) => own.reduce((all, line) => all + of(line), 0);
  const given = cents + inAll((line) => ownDiscount(line, order));
  const subtotal = toCents(order.valorSubtotal);
  return beyond(percentCut(given, subtotal), limits.desconto) || stacked(given, inAll(belowTable), subtotal, limits);
}

export function excessOf(order: PedidoJson, limits: PriceLimits): Excess {
  const lines = soldLines(order);
  return lines.reduce((excess, line) => largestOf(excess, excessOfLine(line, order, limits)), {
    ...none,
    desconto: together(order, lines, limits),
  });
}

export const exceeds = ({ desconto, abaixo, acima }: Excess): boolean => desconto > 0 || abaixo > 0 || acima > 0;

// --- What a release covers

/** A line with its discount and price, as the release of a discount stores it. */
const offerOf = (line: SoldLine, order: WithShares): LinhaLiberadaJson => ({
  id: line.id,
  produtoId: productIdOf(line),
  nome: line.nome,
  quantidade: Number(line.quantidade ?? 0),
  valorUnitario: Number(line.valorUnitario ?? 0),
  valorUnitarioOriginal: Number(line.valorUnitarioOriginal ?? 0),
  descontoValor: fromCents(ownDiscount(line, order)),
});

/** The lines that are sold for less or more than the table says. */
export const offersOf = (order: PedidoJson): LinhaLiberadaJson[] =>
  soldLines(order)
    .filter((line) => !line.comodato)
    .map((line) => offerOf(line, order))
    .filter((offer) => offer.descontoValor || variacaoDePreco(offer));

/** The terms of a release for the document as it stands. */
export function termsOf(order: PedidoJson): Pick<LiberacaoJson, "linhas" | "geralValor" | "geralPercentual"> {
  const { cents, percent } = general(order);
  return { linhas: offersOf(order), geralValor: fromCents(cents), geralPercentual: percent };
}

/** Whether a line gives away no more than one that was let pass: neither in percent nor in money. */
function isWithin(offer: LinhaLiberadaJson, known: LinhaLiberadaJson): boolean {
  const isSame = known.produtoId ? known.produtoId === offer.produtoId : !offer.produtoId && known.nome === offer.nome;
  if (!isSame || Number(offer.quantidade) > Number(known.quantidade)) return false;
  const [discount, agreed] = [toCents(offer.descontoValor), toCents(known.descontoValor)];
  const worth = ({ valorUnitario, quantidade }: LinhaLiberadaJson) => lineTotal(valorUnitario, quantidade);
  const below = ({ valorUnitarioOriginal, quantidade, ...line }: LinhaLiberadaJson) =>
    Math.max(0, lineTotal(valorUnitarioOriginal, quantidade) - worth({ quantidade, ...line }));
  const [deviation, agreedDeviation] = [variacaoDePreco(offer), variacaoDePreco(known)];
  return (
    // Allow for rounding: one cent more than the agreed percentage.
    (discount - 1) * worth(known) <= agreed * worth(offer) &&
    discount + below(offer) <= agreed + below(known) + 1 &&
    deviation >= Math.min(0, agreedDeviation) &&
    deviation <= Math.max(0, agreedDeviation)
  );
}

/** The lines that the document's release covers. A line that was refused at its entry may come in under another id. */
export function releasedLines(order: PedidoJson): Set<string | undefined> {
  const { liberacao = {} } = order;
  const lines = soldLines(order);
  const covered = new Set<string | undefined>();
  const ids = new Set(lines.map(({ id }) => id));
  const byId = new Map((liberacao.linhas ?? []).map((known) => [known.id, known]));
  const waiting = (liberacao.linhas ?? []).filter(({ id }) => !ids.has(id));
  for (const line of lines) {
    const offer = offerOf(line, order);
    const own = byId.get(line.id);
    const other = own ? -1 : waiting.findIndex((known) => isWithin(offer, known));
    if (other >= 0) waiting.splice(other, 1);
    if (other >= 0 || (own && isWithin(offer, own))) covered.add(line.id);
  }
  return covered;
}

/** What of a document still needs somebody's consent. */
export function unreleased(order: PedidoJson, limits: PriceLimits): Excess {
  const excess = excessOf(order, limits);
  if (!exceeds(excess) || !order.liberacao) return excess;
  const { geralValor, geralPercentual } = order.liberacao;
  const { cents, percent } = general(order);
  const isCovered = cents <= toCents(geralValor) && percent <= Number(geralPercentual ?? 0);
  const covered = releasedLines(order);
  const lines = soldLines(order).filter(({ id }) => !covered.has(id));
  return lines.reduce((rest, line) => largestOf(rest, excessOfLine(line, order, limits)), {
    ...none,
    desconto: isCovered ? 0 : together(order, lines, limits),
  });
}

/** Whether more or something else is given away than before, or another one answers for it. */
export function givesOtherwise(order: PedidoJson, before: PedidoJson): boolean {
  if ((order.vendedor?.id ?? "") !== (before.vendedor?.id ?? "")) return true;
  const [now, was] = [general(order), general(before)];
  if (now.cents > was.cents || now.percent > was.percent) return true;
  const known = new Set(offersOf(before).map((offer) => JSON.stringify(offer)));
  return offersOf(order).some((offer) => !known.has(JSON.stringify(offer)));
}

/** "desconto acima do limite e preço fora da variação permitida" */
export function fraseDosMotivos({ desconto, abaixo, acima }: Excess): string {
  const reasons = [
    desconto > 0 && "desconto acima do limite",
    (abaixo > 0 || acima > 0) && "preço fora da variação permitida",
  ];
  return reasons.filter(Boolean).join(" e ");
}
