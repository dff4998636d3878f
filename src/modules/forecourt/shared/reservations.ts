/** When a reserved fill-up waits again. Board and gateway reckon alike, so that nothing has to be told. */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";

/** As long as an item needs to get into its sale, even over a slow line. */
export const RESERVED_FOR = 120_000;

/** Reserved, and no line of a sale has taken it in time: the page may be closed long since. */
export const isForgotten = ({ situacao, pedidoId, reservaEm }: AbastecimentoJson, now = Date.now()): boolean =>
  situacao === "SITUACAO_EM_VENDA" && !pedidoId && now - Date.parse(reservaEm ?? "") >= RESERVED_FOR;

export const asOfNow = (fillUp: AbastecimentoJson, now = Date.now()): AbastecimentoJson =>
  isForgotten(fillUp, now)
    ? { ...fillUp, situacao: "SITUACAO_PENDENTE", reservaUserId: "", reservaUserName: "" }
    : fillUp;
