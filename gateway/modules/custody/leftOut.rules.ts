/** What was lent stays lent in the books after its contract has ended, and no count misses it: the word of the week names it once. */
import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, lineTotal } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek } from "../../core/dayNotices.ts";
import { cyclesOf, firstIdOf, isLatest } from "../contracts/shared/cycles.ts";
import { orders } from "../orders/shared/orders.ts";
import { listPrice } from "../orders/shared/lines.ts";

/** So long somebody may take to fetch it. */
const DAYS = 7 * 86_400_000;
const MOST_NAMED = 5;
const OVER = ["CONTRACT_STATUS_CANCELED", "CONTRACT_STATUS_INACTIVE"] as const;

const isOver = ({ situacao, contract }: PedidoJson): boolean =>
  situacao === "CANCELADO" || OVER.some((status) => status === contract?.status);

/** The contracts that have ended between two moments. */
function endedIn(context: Context, from: string, until: string): PedidoJson[] {
  const within = (fieldName: string) => [
    { fieldName, operator: "GTE" as const, value: from },
    { fieldName, operator: "LT" as const, value: until },
  ];
  const found = [
    ...orders(context).list({
      match: { tipo: CONTRACT, "contract.status": [...OVER] },
      conditions: within("contract.statusChangedAt"),
    }),
    ...orders(context).list({
      match: { tipo: CONTRACT, situacao: "CANCELADO" },
      conditions: within("dataHoraCancelamento"),
    }),
  ];
  const contracts = new Map(found.map((order) => [firstIdOf(order), order]));
  return [...contracts.values()].filter((order) => isOver(cyclesOf(context, order).findLast(isLatest) ?? order));
}

joinWeek({
  permission: "vendas.pedido.estorno",
  textOf: (context, from, until) => {
    const [first, last] = [from, until].map((moment) => new Date(Date.parse(moment) - DAYS).toISOString());
    const products = context.records(ProdutoSchema);
    const left = endedIn(context, first!, last!).flatMap((order) => {
      const match = { contratoId: firstIdOf(order), status: "CUSTODIA_STATUS_ATIVA" as const };
      const pieces = context.records(CustodiaSchema).list({ match });
      const worth = pieces.reduce((sum, { produtoId = "", quantidade = 1 }) => {
        const product = products.find(produtoId);
        return sum + (product ? lineTotal(listPrice(context, {}, product), quantidade) : 0);
      }, 0);
      return pieces.length ? { worth, name: `${order.pessoa?.nome} (contrato de ${order.userName})` } : [];
    });
    if (!left.length) return "";
    const names = left.toSorted((a, b) => b.worth - a.worth).map(({ name }) => name);
    const total = formataDinheiro(fromCents(left.reduce((sum, { worth }) => sum + worth, 0)));
    return `Emprestado em ${countText(left.length, "contrato que já terminou", "contratos que já terminaram")}, ${total}: ${names.slice(0, MOST_NAMED).join(", ")}${names.length > MOST_NAMED ? " …" : ""}`;
  },
});
