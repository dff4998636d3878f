import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";

const TITLE = "Envio de cobrança";

/** Asks before customers are charged for suspended contracts. */
async function confirmsSuspended(orders: readonly PedidoJson[]): Promise<boolean> {
  const halted = orders.filter(({ contract }) => contract?.status === "CONTRACT_STATUS_SUSPENDED");
  if (!halted.length) return true;
  const names = halted
    .map(({ contract, numero, pessoa }) => {
      const reason = contract?.statusReason ? `: ${contract.statusReason}` : "";
      return `nº ${contract?.number || numero}, ${pessoa?.nome ?? "sem cliente"}${reason}`;
    })
    .join("; ");
  const text = `${halted.length === 1 ? "Este contrato está suspenso" : "Estes contratos estão suspensos"} (${names}). Enviar a cobrança mesmo assim?`;
  const buttons = { confirmButtonText: "Enviar cobrança", cancelButtonText: "Voltar", type: "warning" } as const;
  return agrees($confirm(text, TITLE, buttons));
}

export interface ChargeProps {
  pedidoIds?: string[];
  email?: string;
}

/** Props of the dialog that sends charges, once all checks have passed. */
export async function chargeProps({ orders, service, type, reload }: SaleSubject): Promise<ChargeProps | undefined> {
  const charged = orders.filter(({ id }) => id);
  if (!charged.length) {
    const message = `Selecione ao menos um ${type.tipo === "TIPO_CONTRACT" ? "contrato" : "pedido"} para enviar a cobrança`;
    return void $showMessage({ title: TITLE, type: "warning", message });
  }
  if (!(await confirmsSuspended(charged))) return undefined;
  const whom = {
    pedidoIds: charged.map(({ id }) => id!),
    email: charged.length === 1 ? (charged[0]!.pessoa?.email ?? "") : "",
  };
  return { ...whom, ...{ service, tipoLabel: type.nome.toLowerCase(), lookup: type.screen, onSent: reload } };
}
