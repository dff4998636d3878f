/** What the items grid says about discounts and prices that somebody has to agree to. */
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "@/core/format/dates";
import {
  descontoManual,
  desvioDePreco,
  excessOf,
  fraseDosMotivos,
  releasedLines,
  soldLines,
  type PriceLimits,
  type SoldLine,
} from "./shared/limits";

const percent = (value: number) => value.toLocaleString("pt-BR", { maximumFractionDigits: 2 });

export interface ReleaseFacts {
  pending?: ApprovalJson;
  granted?: ApprovalJson;
  refused?: ApprovalJson;
}

type ItemState = "acima" | "aguardando" | "recusado" | "liberado";

/** Why a line needs a release; nothing: it needs none. */
export function reasonsOf(line: SoldLine, order: PedidoJson, limits: PriceLimits): string[] {
  const reasons: string[] = [];
  const discount = descontoManual(line, order);
  if (limits.desconto > 0 && discount > limits.desconto)
    reasons.push(`Desconto de ${percent(discount)}% acima do limite de ${percent(limits.desconto)}%`);
  const deviation = desvioDePreco(line, limits);
  if (deviation)
    reasons.push(
      `Preço ${percent(Math.abs(deviation))}% ${deviation < 0 ? "abaixo" : "acima"} da tabela, fora da variação permitida`,
    );
  return reasons;
}

export function stateOf(line: SoldLine, order: PedidoJson, facts: ReleaseFacts): ItemState {
  if (order.liberacao && releasedLines(order).has(line.id)) return "liberado";
  if (facts.pending) return "aguardando";
  return order.liberacaoRecusada ? "recusado" : "acima";
}

/** Who has agreed; nobody was asked where a quote or a note had said the price before. */
const releasedBy = ({ liberacao }: PedidoJson, { granted }: ReleaseFacts): string =>
  granted?.approverName ?? liberacao?.userName ?? "";

export function hintOf(
  reasons: readonly string[],
  state: ItemState,
  order: PedidoJson,
  facts: ReleaseFacts,
  mayApprove: boolean,
): string {
  const endings: Record<ItemState, string> = {
    liberado: `, liberado por ${releasedBy(order, facts)}.`,
    aguardando: ", aguardando a decisão de quem libera.",
    recusado: `, liberação recusada por ${facts.refused?.approverName ?? ""}.`,
    acima: mayApprove
      ? ": você pode liberar; o carregamento só aceita o pedido liberado."
      : ": o pedido pede liberação ao lançar o pagamento.",
  };
  return reasons.join("; ") + endings[state];
}

export interface Banner {
  type: "info" | "warning" | "error" | "success";
  title: string;
  text: string;
  canAsk: boolean;
}

const items = (count: number) => (count === 1 ? "1 item" : `${count} itens`);
const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
const at = (date: string | undefined) => formatDatetime(date, "DD/MM/YYYY HH:mm");

/** One sentence for the whole document; nothing where no item needs a release. */
export function bannerOf(
  order: PedidoJson,
  limits: PriceLimits,
  facts: ReleaseFacts,
  mayApprove: boolean,
): Banner | undefined {
  const states = soldLines(order)
    .filter((line) => reasonsOf(line, order, limits).length)
    .map((line) => stateOf(line, order, facts));
  if (!states.length) return undefined;
  const count = (state: ItemState) => states.filter((other) => other === state).length;
  const phrase = capitalized(fraseDosMotivos(excessOf(order, limits)));
  const { pending, granted, refused } = facts;
  if (count("acima")) {
    const text = mayApprove
      ? `em ${items(count("acima"))}. Você pode liberar: o pagamento segue sem pedir, mas o carregamento só aceita o pedido liberado.`
      : `em ${items(count("acima"))} ainda sem liberação. Peça a liberação: sem ela, o pedido não entra no carregamento e pede liberação ao lançar o pagamento.`;
    return { type: mayApprove ? "info" : "warning", title: phrase, text, canAsk: true };
  }
  if (count("recusado")) {
    const note = refused?.decisionNote ? `: ${refused.decisionNote}` : "";
    return {
      type: "error",
      title: "Liberação recusada",
      text: `por ${refused?.approverName ?? ""}${note}. Corrija os descontos ou os preços e peça de novo.`,
      canAsk: true,
    };
  }
  if (count("aguardando")) {
    const text = `de ${items(count("aguardando"))}, pedida em ${at(pending?.createdAt)}. Até a decisão, o pedido não pode ser alterado nem entrar em carregamento.`;
    return { type: "info", title: "Aguardando liberação", text, canAsk: false };
  }
  return {
    type: "success",
    title: "Liberado",
    text: `por ${releasedBy(order, facts)} em ${at(granted?.decidedAt ?? order.liberacao?.liberadoEm)}.`,
    canAsk: false,
  };
}
