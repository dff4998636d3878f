/** What the open cycle of a contract comes to, in a few lines. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "@/core/format/numbers";
import { dayOf, dayText, today } from "@/core/money/days";
import { addDays, daysBetween, type Day } from "@/core/money/dueDates";
import { fromCents } from "@/core/money/money";
import { openCents } from "@/modules/orders/shared/totals";
import { dayCount, isPaid, paidOn } from "./shared/contractRules";
import { isFreeCycle } from "./shared/cycles";

interface CycleLine {
  rotulo: string;
  valor: string;
  detalhe?: string;
  alerta?: boolean;
}

interface CycleSummary {
  tipo: "pago" | "atrasado" | "aberto" | "cortesia";
  badge: string;
  linhas: CycleLine[];
}

/**
 * Relies on a Day being text in the form 2026-05-10, which gives 10/05.
 */
const short = (day: Day) => `${day.slice(8, 10)}/${day.slice(5, 7)}`;

/** Why a late payment may come to more: the contract's own terms, or the company's. */
const lateText = "mais juros e multa no pagamento pelo link";

/** What the latest cycle leaves to be settled. */
function balanceLine({ contract = {} }: PedidoJson): CycleLine[] {
  // Once the next cycle has been created, the balance is no longer shown here as something to
  // settle. A zero balance gives no line.
  const balance = contract.recurrenceCreatedId ? 0 : Number(contract.balance ?? 0);
  // A negative balance is in the customer's favour; the caption says so, and the amount is shown
  // without its sign.
  const rotulo = balance < 0 ? "Crédito do cliente" : "A acertar no próximo ciclo";
  return balance ? [{ rotulo, valor: formataDinheiro(Math.abs(balance)) }] : [];
}

/**
 * Adds the balance after the lines of whichever state summaryOf chose, so no branch there has to
 * deal with it. Without a summary the balance is not shown either.
 */
export function cycleSummary(order: PedidoJson, hasUsualCharges = false): CycleSummary | undefined {
  const summary = summaryOf(order, hasUsualCharges);
  return summary && { ...summary, linhas: [...summary.linhas, ...balanceLine(order)] };
}

/**
 * The order of the checks decides the state: paid comes before courtesy, courtesy before a free
 * cycle, and only what is left can be open or late.
 */
function summaryOf(order: PedidoJson, hasUsualCharges: boolean): CycleSummary | undefined {
  const { id, contract, situacao, createdAt, valorTotal = 0 } = order;
  if (!id || !contract || (situacao !== "FECHADO" && situacao !== "PENDENTE")) return undefined;
  const first = contract.previousDueDate ?? contract.startDate ?? createdAt;
  // The next due date already belongs to the following cycle, so this one ends the day before: 10
  // June gives 09/06.
  const end = contract.recurrenceDueDate ? addDays(dayOf(contract.recurrenceDueDate), -1) : undefined;
  const period: CycleLine[] =
    first && end ? [{ rotulo: "Período", valor: `${short(dayOf(first))} → ${short(end)}` }] : [];

  if (isPaid(order)) return { tipo: "pago", badge: "PAGO", linhas: [...period, ...paidLines(order, contract, end)] };
  if (contract.courtesy) {
    const line = { rotulo: "Valor", valor: formataDinheiro(valorTotal), detalhe: "não é cobrado" };
    return { tipo: "cortesia", badge: "CORTESIA", linhas: [...period, line] };
  }
  if (isFreeCycle(order)) {
    const line = { rotulo: "Valor", valor: formataDinheiro(0), detalhe: "nada a pagar" };
    return { tipo: "pago", badge: "PAGO", linhas: [...period, line] };
  }
  // What was put on credit is owed by its own day.
  const owed = contract.aReceberAte ? { ...contract, dueDate: contract.aReceberAte } : contract;
  // The lines and the badge must both use the replaced due date. With a due date of 10 May and
  // credit until 15 May, the cycle is still open on 12 May, with 3 days left.
  const linhas = [...period, ...openLines(order, owed, hasUsualCharges)];
  return isLate(owed)
    ? { tipo: "atrasado", badge: "ATRASADO", linhas }
    : { tipo: "aberto", badge: "EM ABERTO", linhas };
}

/** "no dia do vencimento", "3 dias após o vencimento" */
function latenessText(due: Day, paid: Day): string {
  // Positive when paid after the due date. Due on 10 May and paid on 8 May gives -2, told as 2
  // days before.
  const days = daysBetween(due, paid);
  if (!days) return "no dia do vencimento";
  return `${dayCount(Math.abs(days))} ${days > 0 ? "após o" : "antes do"} vencimento`;
}

function paidLines(order: PedidoJson, { dueDate }: ContractJson, end: Day | undefined): CycleLine[] {
  const linhas: CycleLine[] = [];
  const paid = paidOn(order);
  if (paid) {
    const detalhe = dueDate ? latenessText(dayOf(dueDate), dayOf(paid)) : "";
    linhas.push({ rotulo: "Pago em", valor: dayText(dayOf(paid)), detalhe });
  }
  linhas.push({ rotulo: "Valor", valor: formataDinheiro(order.valorTotal ?? 0) });
  // Without a next due date there is no end of coverage to count towards.
  if (!end) return linhas;
  // Zero on the last covered day, which still counts as covered; the coverage has ended only from
  // the day after.
  const rest = daysBetween(today(), end);
  linhas.push(
    rest >= 0
      ? { rotulo: "Restam", valor: `${dayCount(rest)} de cobertura` }
      : { rotulo: "Cobertura", valor: "encerrada" },
  );
  return linhas;
}

/**
 * Days in year-month-day form sort as text in calendar order. What is due today is not late, and
 * without a due date nothing is.
 */
const isLate = ({ dueDate }: ContractJson): boolean => Boolean(dueDate) && dayOf(dueDate!) < today();

function openLines(order: PedidoJson, contract: ContractJson, hasUsualCharges: boolean): CycleLine[] {
  // An amount to be received wins even when it is 0; only a missing one falls back to what the
  // order still has open.
  const amount = { rotulo: "Valor", valor: formataDinheiro(contract.aReceber ?? fromCents(openCents(order))) };
  if (!contract.dueDate) return [amount];
  const [due, now] = [dayOf(contract.dueDate), today()];
  if (!isLate(contract)) {
    const detalhe = due === now ? "hoje" : `em ${dayCount(daysBetween(now, due))}`;
    return [{ rotulo: "Vence em", valor: dayText(due), detalhe }, amount];
  }
  // A missing percentage becomes NaN, which is not above 0, so it adds no warning.
  const grows = hasUsualCharges || Number(contract.jurosMesPercentual) > 0 || Number(contract.multaPercentual) > 0;
  const detalhe = `${dayCount(daysBetween(due, now))} em atraso`;
  return [
    { rotulo: "Venceu em", valor: dayText(due), detalhe, alerta: true },
    { ...amount, detalhe: grows ? lateText : "" },
  ];
}
