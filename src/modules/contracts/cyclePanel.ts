/** What the open cycle of a contract comes to, in a few lines. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "@/core/format/numbers";
import { dayOf, dayText, today } from "@/core/money/days";
import { addDays, daysBetween, type Day } from "@/core/money/dueDates";
import { fromCents } from "@/core/money/money";
import { paidCharges } from "@/modules/orders/shared/totals";
import { dayCount, paidOn } from "./shared/contractRules";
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

const short = (day: Day) => `${day.slice(8, 10)}/${day.slice(5, 7)}`;

/** Why a late payment may come to more: the contract's own terms, or the company's. */
const lateText = "mais juros e multa no pagamento pelo link";

/** What the latest cycle leaves to be settled. */
function balanceLine({ contract = {} }: PedidoJson): CycleLine[] {
  const balance = contract.recurrenceCreatedId ? 0 : Number(contract.balance ?? 0);
  const rotulo = balance < 0 ? "Crédito do cliente" : "A acertar no próximo ciclo";
  return balance ? [{ rotulo, valor: formataDinheiro(Math.abs(balance)) }] : [];
}

export function cycleSummary(order: PedidoJson, hasUsualCharges = false): CycleSummary | undefined {
  const summary = summaryOf(order, hasUsualCharges);
  return summary && { ...summary, linhas: [...summary.linhas, ...balanceLine(order)] };
}

function summaryOf(order: PedidoJson, hasUsualCharges: boolean): CycleSummary | undefined {
  const { id, contract, situacao, createdAt, valorTotal = 0, valorTotalPago = 0 } = order;
  if (!id || !contract || (situacao !== "FECHADO" && situacao !== "PENDENTE")) return undefined;
  const now = today();
  const first = contract.previousDueDate ?? contract.startDate ?? createdAt;
  const end = contract.recurrenceDueDate ? addDays(dayOf(contract.recurrenceDueDate), -1) : undefined;
  const due = contract.dueDate ? dayOf(contract.dueDate) : undefined;
  const linhas: CycleLine[] =
    first && end ? [{ rotulo: "Período", valor: `${short(dayOf(first))} → ${short(end)}` }] : [];

  if (situacao === "FECHADO") {
    const paid = paidOn(order);
    if (paid) {
      const late = due ? daysBetween(due, dayOf(paid)) : undefined;
      const detalhe =
        late === undefined
          ? ""
          : late === 0
            ? "no dia do vencimento"
            : `${dayCount(Math.abs(late))} ${late > 0 ? "após" : "antes"} ${late > 0 ? "o" : "do"} vencimento`;
      linhas.push({ rotulo: "Pago em", valor: dayText(dayOf(paid)), detalhe });
    }
    linhas.push({ rotulo: "Valor", valor: formataDinheiro(valorTotal) });
    const rest = end ? daysBetween(now, end) : undefined;
    if (rest !== undefined)
      linhas.push(
        rest >= 0
          ? { rotulo: "Restam", valor: `${dayCount(rest)} de cobertura` }
          : { rotulo: "Cobertura", valor: "encerrada" },
      );
    return { tipo: "pago", badge: "PAGO", linhas };
  }

  if (contract.courtesy) {
    linhas.push({ rotulo: "Valor", valor: formataDinheiro(valorTotal), detalhe: "não é cobrado" });
    return { tipo: "cortesia", badge: "CORTESIA", linhas };
  }

  if (isFreeCycle(order)) {
    linhas.push({ rotulo: "Valor", valor: formataDinheiro(0), detalhe: "nada a pagar" });
    return { tipo: "pago", badge: "PAGO", linhas };
  }

  const open = formataDinheiro(
    Math.max(0, Number(valorTotal) - Number(valorTotalPago) + fromCents(paidCharges(order))),
  );
  if (due && due < now) {
    const grows = hasUsualCharges || Number(contract.jurosMesPercentual) > 0 || Number(contract.multaPercentual) > 0;
    linhas.push({
      rotulo: "Venceu em",
      valor: dayText(due),
      detalhe: `${dayCount(daysBetween(due, now))} em atraso`,
      alerta: true,
    });
    linhas.push({ rotulo: "Valor", valor: open, detalhe: grows ? lateText : "" });
    return { tipo: "atrasado", badge: "ATRASADO", linhas };
  }
  if (due)
    linhas.push({
      rotulo: "Vence em",
      valor: dayText(due),
      detalhe: due === now ? "hoje" : `em ${dayCount(daysBetween(now, due))}`,
    });
  linhas.push({ rotulo: "Valor", valor: open });
  return { tipo: "aberto", badge: "EM ABERTO", linhas };
}
