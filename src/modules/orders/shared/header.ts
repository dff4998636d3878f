import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/**
 * What a page may write into a document's header. Lines, payments, files, events, links, stage, situation, totals and
 * fiscal notes have operations of their own, so that nobody overwrites what a colleague did meanwhile.
 */
export const headerMembers = [
  "tags",
  "tipoMoeda",
  "tipoMoedaCotacao",
  "previsaoEntregaDescricao",
  "obs",
  "consiguinacao",
  "diasGarantia",
  "externalReference",
  "agendaEventId",
  "lembreteCliente",
  "postoVeiculoId",
  "postoPlaca",
  "postoKm",
  "postoMotoristaNome",
  "postoSemEncerranteNota",
  "estoqueId",
  "pessoa",
  "vendedor",
  "os",
  "customerPurchase",
  "contract",
  "origin",
  "qrCodeDocumento",
  "transactionsOnline",
  "dataFimGarantia",
  "previsaoEntrega",
  "dataHoraEntrega",
  "validade",
  "delivery",
  "consumptionControl",
  "partnership",
  "otica",
  "rentCar",
  "farmacia",
  "customFields",
  "tabelaPreco",
  "origem",
  "origemId",
  "localId",
  "deviceInfo",
  // Of it, only when notes are issued by themselves: see `headerChanges` of the gateway.
  "dfe",
] as const satisfies (keyof PedidoJson)[];

/** Members that change what is to be paid, and are fixed once a document is done. */
export const amountMembers = [
  "descontoValor",
  "acrescimoValor",
  "acrescimoPercentual",
  "acrescimoFixo",
  "valorFrete",
  "cupomCodigo",
] as const satisfies (keyof PedidoJson)[];

const writable = new Set<string>([...headerMembers, ...amountMembers]);
export const isHeaderMember = (name: string): boolean => writable.has(name);
