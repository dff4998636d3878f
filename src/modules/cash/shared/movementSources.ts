/** What gives rise to movements, for client and gateway. */
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";

/** Whether the money only changes its place: then it is neither income nor expense. */
const isNeutral = {
  MANUAL: false,
  TITULO: false,
  PEDIDO: false,
  DEVOLUCAO: false,
  EXTRATO: false,
  ACERTO: false,
  /** What a bank or gateway keeps of money that comes at once, such as by Pix. */
  TARIFA: false,
  TRANSFERENCIA: true,
  ABERTURA: true,
  SUPRIMENTO: true,
  SANGRIA: true,
  FECHAMENTO: true,
  RECEBIVEL: true,
  TAXA: true,
  CARTAO: true,
} as const satisfies Record<string, boolean>;
export type MovementSource = keyof typeof isNeutral;
export const neutralSources: readonly string[] = Object.entries(isNeutral).flatMap(([source, neutral]) =>
  neutral ? source : [],
);

/** Payments of documents, which can be taken back because they were a mistake. */
export const documentSources: readonly string[] = ["PEDIDO", "TITULO", "DEVOLUCAO"];

/** Sources of cash that was put into a drawer, or taken out of it. */
export const drawerSources: readonly MovementSource[] = ["ABERTURA", "SUPRIMENTO", "SANGRIA"];

/** Whether the cash came from outside or left the company, other than to another account. */
export const isOutside = ({ source = "", sourceId, sourceKey }: MovimentoCaixaJson): boolean =>
  drawerSources.some((one) => one === source) && sourceKey === `${source}:${sourceId}`;

/**
 * Whether the company has more or less by it: what was taken back never was, and what changed its place is still there. Cash that left the company
 * counts once somebody has said for what.
 */
export const isGain = (movement: MovimentoCaixaJson): boolean => {
  const { source = "", reversesId, reversedById, planoContaId } = movement;
  const isOwn = source === "TAXA" || !neutralSources.includes(source) || (isOutside(movement) && Boolean(planoContaId));
  return isOwn && !reversesId && !reversedById;
};
