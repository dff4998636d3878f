import type { ApproveManualReviewRequestJson } from "#schema/checkout/checkout_pb.js";
import type { ReserveRequestJson, TransferRequestJson } from "#schema/mesas/mesas_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { TerminalJson } from "#schema/terminal/terminal_pb.js";
import type { ImpressoraJson } from "#schema/impressora/impressora_pb.js";
import type { GatewayPixJson, ManualReviewPolicyJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const gatewayPixFields = {
  [OF]: "PaymentMethod.GatewayPix",
  chavePix: { caption: "Chave Pix" },
} satisfies Fields<GatewayPixJson>;

export const manualReviewPolicyFields = {
  [OF]: "PaymentMethod.ManualReviewPolicy",
  reasonHint: { caption: "Dica para quem revisa" },
} satisfies Fields<ManualReviewPolicyJson>;

export const impressoraFields = {
  [OF]: "impressora.Impressora",
  nome: { caption: "Nome" },
  grupo: { caption: "Grupo de produção" },
  setorNome: { caption: "Setor que sai na comanda" },
  host: { caption: "Endereço na rede" },
} satisfies Fields<ImpressoraJson>;

export const terminalFields = {
  [OF]: "terminal.Terminal",
  nome: { caption: "Nome" },
} satisfies Fields<TerminalJson>;

export const pedidoProdutoFields = {
  [OF]: "pedido.PedidoProduto",
  obs: { caption: "O que está sendo vendido" },
} satisfies Fields<PedidoProdutoJson>;

export const reserveTableFields = {
  [OF]: "mesas.ReserveRequest",
  reservedBy: { caption: "Reservada para" },
  notes: { caption: "Observações" },
} satisfies Fields<ReserveRequestJson>;

export const transferTableFields = {
  [OF]: "mesas.TransferRequest",
  reason: { caption: "Motivo" },
} satisfies Fields<TransferRequestJson>;

export const manualReviewFields = {
  [OF]: "checkout.ApproveManualReviewRequest",
  reason: { caption: "Motivo" },
} satisfies Fields<ApproveManualReviewRequestJson>;
