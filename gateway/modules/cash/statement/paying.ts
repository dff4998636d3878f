/** Pays debts with the money of a bank line, or books it as new. */
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective, KEPT_FOR_TAXES, openCents } from "../../../../src/modules/orders/shared/totals.ts";
import { isCard } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { changeOrder, orders } from "../../orders/shared/orders.ts";
import { receivePayments } from "../../orders/shared/receiving.ts";
import { priceOfFound } from "../../titles/shared/soldLetters.ts";
import { bookPayment, toPay } from "../../titles/shared/titles.ts";
import { findMovement, postMovement } from "../shared/movements.ts";
import { tellTypedExit } from "../shared/paidOut.ts";
import { paidOn } from "../shared/statementLines.ts";
import { owedIn, type Invoice } from "./invoices.ts";
import { match } from "./matching.ts";

/** What the user says of money that is new. */
export type Said = Pick<
  MovimentoCaixaJson,
  "descricao" | "planoContaId" | "planoContaNome" | "pessoaId" | "pessoaNome"
>;

/** Books the line's money as new, or a part of it. */
export function launch(
  context: Context,
  line: ExtratoLancamentoJson,
  said: Said,
  { amount = toCents(line.valor), key = line.id! } = {},
): MovimentoCaixaJson {
  const movement = postMovement(context, {
    ...said,
    ...{ account: line.caixaId, amount, source: "EXTRATO", sourceId: line.id!, key },
    ...{ createdAt: line.data, competence: line.data, turnoId: "", tipoPagamento: "TRANSFERENCIA BANCARIA" },
    docNumber: line.documento?.slice(0, 60),
  });
  // What is kept of money that comes, such as a card company's fee, went to nobody here.
  if (toCents(line.valor) < 0) tellTypedExit(context, movement);
  return movement;
}

/** What was paid beyond a bill is an expense like it, such as a rent that has risen, unless the user says what it is. */
function withAccount(context: Context, said: Said, invoices: readonly Invoice[]): Said {
  if (said.planoContaId) return said;
  const [largest] = invoices.toSorted((one, other) => other.owed - one.owed);
  const account = context.records(PlanoContaSchema).find(largest?.title?.planoContaId ?? "");
  return account?.tipo === "D" ? { ...said, planoContaId: account.id, planoContaNome: account.nome } : said;
}

/** Pays these invoices with the line's money, as far as it goes. What is left then is booked as said. */
export function payTogether(
  context: Context,
  line: ExtratoLancamentoJson,
  invoices: readonly Invoice[],
  said?: Said,
): void {
  matchWithRest(context, line, [], invoices, said && withAccount(context, said, invoices));
}

/** Pays these invoices by the line, however much of it came; answers the movements. */
export const payWhole = (
  context: Context,
  line: ExtratoLancamentoJson,
  invoices: readonly Invoice[],
): MovimentoCaixaJson[] =>
  payInvoices(context, line, invoices, owedIn(invoices)).ids.map((id) => context.records(MovimentoCaixaSchema).get(id));

/** Matches the line with movements. What is left of it pays these invoices, and then is booked as said. */
export function matchWithRest(
  context: Context,
  line: ExtratoLancamentoJson,
  movements: readonly MovimentoCaixaJson[],
  invoices: readonly Invoice[],
  said?: Said,
): void {
  const { ids, left } = payInvoices(
    context,
    line,
    invoices,
    toCents(line.valor) - toCents(sum(movements.map(({ valor }) => valor))),
  );
  const rest = said && left ? [launch(context, line, said, { amount: left, key: `${line.id}-${newId()}` }).id!] : [];
  match(context, { lancamentoId: line.id, movimentoCaixaIds: [...movements.map(({ id }) => id!), ...ids, ...rest] });
}

/** Pays these invoices with so much of the line; answers the movements, and what is left. */
function payInvoices(
  context: Context,
  line: ExtratoLancamentoJson,
  invoices: readonly Invoice[],
  amount: Cents,
): { ids: string[]; left: Cents } {
  const { id: lancamentoId = "", caixaId, data: dataHora } = line;
  let left = Math.abs(amount);
  const ids = invoices.flatMap(({ title, sale, booked, owed, isWhole }) => {
    const valor = fromCents(Math.min(left, owed));
    left -= toCents(valor);
    if (!valor) return [];
    if (booked) return booked.id!;
    if (sale) {
      const movement = receiveFor(context, sale, { ...line, valor });
      if (isWhole) letOff(context, sale.id!, dataHora);
      return movement;
    }
    const { payment } = bookPayment(context, title!.id!, {
      id: `extrato-${lancamentoId}-${newId()}`,
      situacao: "EFETIVADO",
      valor,
      caixaId,
      tipoPagamento: "TRANSFERENCIA BANCARIA",
      dataHora,
      isWhole: isWhole || toCents(valor) >= toPay(title!, paidOn(line)),
    });
    return payment.movimentoCaixaId!;
  });
  return { ids, left: left * Math.sign(amount) };
}

const WITHHELD = { nome: KEPT_FOR_TAXES, naoMovimentaCaixa: true };

/** Closes a sale of which a company has kept the taxes. Its price and its notes stay as they are. */
function letOff(context: Context, id: string, createdAt?: string): void {
  const valorPago = fromCents(openCents(orders(context).get(id)));
  if (!valorPago) return;
  const methods = context.records(PaymentMethodSchema);
  const method =
    methods.first({ match: WITHHELD }) ?? methods.create({ ...WITHHELD, tipoPagamento: "TRANSFERENCIA BANCARIA" });
  const payment = { id: newId(), formaPagamentoId: method.id, valorPago, createdAt };
  changeOrder(context, id, (stored) => receivePayments(context, stored, [payment]));
}

/** Ways in which a customer sends money to an account himself. */
const SENT_BY = ["PIX", "TRANSFERENCIA BANCARIA"];

/** Receives the line's money for the sale; answers the movement. */
function receiveFor(
  context: Context,
  order: PedidoJson,
  { id, caixaId, valor, data: createdAt }: ExtratoLancamentoJson,
): string {
  const label = documentLabel(order);
  const methods = context
    .records(PaymentMethodSchema)
    .list()
    .filter(({ lancarContasReceber, naoMovimentaCaixa, tipoPagamento }) =>
      Boolean(!lancarContasReceber && !naoMovimentaCaixa && !isCard(tipoPagamento)),
    );
  const own = methods.filter((one) => one.caixaId === caixaId);
  const isSent = ({ tipoPagamento = "" }: PaymentMethodJson) => SENT_BY.includes(tipoPagamento);
  // Others, such as boletos, may have a fee that the bank has not taken. Many companies never say to which account their Pix comes.
  const method = own.find(isSent) ?? own[0] ?? methods.find(isSent);
  if (!method)
    throw invalid(`Nenhuma forma de pagamento traz o dinheiro para esta conta. Receba ${label}, e concilie a linha.`);
  // One that an earlier match has booked is used again, unless it was taken back since.
  const known = order.pagamentos
    ?.filter(isEffective)
    .find((one) => one.id?.startsWith(`extrato-${id}`) && one.valorPago === valor);
  const payment = {
    ...{ id: known?.id ?? `extrato-${id}-${newId()}`, formaPagamentoId: method.id },
    ...{ caixaId, valorPago: valor, createdAt },
  };
  changeOrder(context, order.id!, (stored) => receivePayments(context, stored, [payment]));
  return findMovement(context, "PEDIDO", payment.id)!.id!;
}

/** A letter for money of the customer, which is his and no income; answers the title of its price. */
export function letterFor(context: Context, pessoaId: string, valor: number, obs: string): string {
  const { id, name, cpfCnpj } = context.records(PersonSchema).get(pessoaId);
  return priceOfFound(context, { valor, pessoa: { id, nome: name, cpfCnpj }, obs });
}
