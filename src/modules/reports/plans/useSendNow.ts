import { toRef } from "vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { getErrorMessage, isRefusal } from "@/core/services/errors";
import type { ReportPlanService } from "./ReportPlanService";

/** Sends a plan's last closed period at once; one that went out already only when the user says so. */
export function useSendNow(service: ReportPlanService) {
  const work = useWork("Enviar agora");

  async function deliver(id: string) {
    try {
      return await service.envia(id, false);
    } catch (error) {
      if (!isRefusal(error, "ALREADY_SENT")) throw error;
      const question = `${getErrorMessage(error)}. Enviar de novo?`;
      const again = $confirm(question, "Período já enviado", { confirmButtonText: "Enviar de novo" });
      return (await agrees(again)) ? service.envia(id, true) : undefined;
    }
  }

  async function sendNow(): Promise<void> {
    const { id } = service.record;
    if (!id || work.isBusy) return;
    const question = "Enviar agora o relatório do último período fechado aos clientes do plano?";
    if (!(await agrees($confirm(question, "Enviar agora", { confirmButtonText: "Enviar" })))) return;
    await work.run(async () => {
      const answer = await deliver(id);
      if (!answer) return;
      $showMessage({ title: "Enviar agora", type: "success", message: `${answer.periodo}: ${answer.resultado}` });
      const [plan] = await service.crudListByIds([id]);
      // Meanwhile another plan may stand in the form, or somebody types in this one.
      if (plan && service.record.id === id && !service.recordChanged()) service.setRecord(plan);
    });
  }

  return { isSending: toRef(work, "isBusy"), sendNow };
}
