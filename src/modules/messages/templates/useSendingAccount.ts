import { ref } from "vue";
import type { MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { $showMessage } from "@/core/dialogs";
import type { MessageTemplateService } from "@/modules/messages/shared/MessageTemplateService";

const TITLE = "Conta de envio";

/** The account that sends an event on a channel. It belongs to both together, not to one template, and is saved at once. */
export function useSendingAccount(
  service: Pick<MessageTemplateService, "contaDeEnvio" | "setIntegration">,
  template: () => MessageTemplateJson,
) {
  const account = ref("");

  const fail = (error: unknown, fallback: string) =>
    $showMessage({ title: TITLE, message: (error as Error | undefined)?.message || fallback, type: "error" });

  async function load(): Promise<void> {
    account.value = "";
    const { eventType, channel } = template();
    if (!eventType || !channel) return;
    const isCurrent = () => template().eventType === eventType && template().channel === channel;
    try {
      const found = await service.contaDeEnvio(eventType, channel);
      if (isCurrent()) account.value = found;
    } catch (error) {
      if (isCurrent()) fail(error, "Não foi possível carregar a conta de envio.");
    }
  }

  async function change(integrationId: string): Promise<void> {
    if (integrationId === account.value) return;
    const { eventType, channel } = template();
    const before = account.value;
    // The picker shows the choice already; only what changes back takes it back there.
    account.value = integrationId;
    try {
      await service.setIntegration({ eventType, channel, integrationId });
      $showMessage({ title: TITLE, message: "Conta de envio atualizada.", type: "success" });
    } catch (error) {
      const isCurrent = template().eventType === eventType && template().channel === channel;
      if (isCurrent && account.value === integrationId) account.value = before;
      fail(error, "Não foi possível definir a conta de envio.");
    }
  }

  return { account, load, change };
}
