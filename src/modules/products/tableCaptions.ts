import type { AplicacaoJson, BaseJson } from "#schema/tabelapreco/tabelapreco_pb.js";

/** The price from which a table starts. */
export const baseCaptions: Record<BaseJson, string> = {
  BASE_AVISTA: "Preço à vista",
  BASE_APRAZO: "Preço a prazo",
  BASE_ATACADO: "Preço de atacado",
  BASE_CUSTO: "Custo",
};

export const aplicacaoCaption = (aplicacao?: AplicacaoJson): string =>
  aplicacao === "APLICACAO_MANUAL" ? "Manual" : "Automática";
