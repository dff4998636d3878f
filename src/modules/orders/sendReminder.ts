import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import type { PedidoService } from "./shared/PedidoService";
import { destinosLembreteOrcamento, isPastValidity } from "./shared/quoteReminders";

/** Sends the reminder that is due, at the user's wish. */
export async function enviarLembrete(
  service: PedidoService,
  stored: <R>(step: () => Promise<R>) => Promise<R>,
): Promise<void> {
  const what = isPastValidity(service.record) ? "o aviso de orçamento vencido" : "o lembrete da validade";
  const to = destinosLembreteOrcamento(service.record).join(" e ");
  const question = to ? `Enviar agora ${what} para ${to}?` : `Enviar agora ${what} ao cliente?`;
  const options = { confirmButtonText: "Enviar", cancelButtonText: "Cancelar", type: "info" as const };
  if (!(await agrees($confirm(question, "Lembrete ao cliente", options)))) return;
  await useWork("Lembrete não enviado").run(async () => {
    const { event, falhas = [] } = await service.enviaLembrete();
    // What was sent is sent, also when the document cannot be read again.
    await stored(() => service.atualizaEtapaEHistorico()).catch(() => undefined);
    if (falhas.length) {
      void $alert({
        title: "Parte do lembrete não saiu",
        text: `${event?.description || "Lembrete enviado"}. Não saiu: ${falhas.join("; ")}`,
        icon: "warning",
      });
    } else $showMessage({ title: "Lembrete enviado", type: "success", message: event?.description ?? "" });
  });
}
