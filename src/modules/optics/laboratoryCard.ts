import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { type DateValue, formatDatetime, toDayText } from "@/core/format/dates";
import { toCents } from "@/core/money/money";
import type { CardLine } from "@/modules/orders/shared/PedidoService";
import { returnedCents } from "@/modules/orders/shared/totals";

/** What a card of the laboratory's board says of its glasses. */
export function linhasCartaoLaboratorio(order: PedidoJson, now: DateValue = new Date()): CardLine[] {
  const { otica, acompanhamento } = order;
  const { pares = [], ocorrencias = [] } = otica ?? {};
  const stage = acompanhamento?.code;
  const several = pares.length > 1;
  const lines = pares.map(({ laboratorio = {} }, index): CardLine => {
    const { pessoaNome, numeroOs, previsao } = laboratorio;
    const parts = [
      pessoaNome || "Laboratório a definir",
      numeroOs && `OS ${numeroOs}`,
      previsao && `previsão ${formatDatetime(previsao, "DD/MM")}`,
    ];
    // A laboratory has until the end of the day that it named.
    const isLate = stage === "NO_LABORATORIO" && Boolean(previsao) && toDayText(previsao) < toDayText(now);
    return {
      texto: `${several ? `Par ${index + 1}: ` : ""}${parts.filter(Boolean).join(" · ")}`,
      tom: isLate ? "danger" : "",
    };
  });
  /** "RETRABALHO · Par 2": which pairs, where there are several. */
  const warn = (text: string, numbers: number[]): CardLine => ({
    texto: several && numbers.length ? `${text} · Par ${numbers.join(", ")}` : text,
    tom: "warn",
  });
  const numbersOf = (test: (par: (typeof pares)[number]) => boolean) =>
    pares.flatMap((par, index) => (test(par) ? [index + 1] : []));
  const open = ocorrencias.filter(({ resolvidaEm }) => !resolvidaEm);
  if (open.length)
    lines.push(
      warn(
        "RETRABALHO",
        numbersOf(({ id }) => open.some(({ parId }) => parId === id)),
      ),
    );
  const unchecked = numbersOf(({ conferencia }) => !conferencia?.conferidoEm);
  if (stage === "PRONTO_RETIRADA" && unchecked.length) lines.push(warn("Sem conferência", unchecked));
  // Nobody waits for glasses whose money went back. Who has brought back a frame alone may wait for the lenses in another one.
  const returned = returnedCents(order);
  if (returned)
    lines.push(
      returned < toCents(order.valorTotal)
        ? { texto: "DEVOLVIDO EM PARTE", tom: "warn" }
        : { texto: "DEVOLVIDO", tom: "danger" },
    );
  return lines;
}
