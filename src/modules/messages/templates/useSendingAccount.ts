import { ref } from "vue";
import type { MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import type { MessageTemplateService } from "@/modules/messages/shared/MessageTemplateService";

const TITLE = "Conta de envio";

/** The account that sends an event on a channel. It belongs to both together, not to one template, and is saved at once. */
export function useSendingAccount(
  service: Pick<MessageTemplateService, "contaDeEnvio" | "setIntegration">,
  template: () => MessageTemplateJson,
) {
  const account = ref("");
  const reading = useLoad(TITLE, "notice");

  async function load(): Promise<void> {
    account.value = "";
    const { eventType, channel } = template();
    await reading.run(
      () => (eventType && channel ? service.contaDeEnvio(eventType, channel) : ""),
      (found) => (account.value = found),
      { failed: "Não foi possível carregar a conta de envio." },
    );
  }

  async function change(integrationId: string): Promise<void> {
    if (integrationId === account.value) return;
    const { eventType, channel } = template();
    const before = account.value;
    // The picker shows the choice already; only what changes back takes it back there.
    account.value = integrationId;
    // Each choice is saved, also one that follows while the one before is still on its way.
    const isSaved = await useWork(TITLE, "notice").run(
      () => service.setIntegration({ eventType, channel, integrationId }),
      { done: "Conta de envio atualizada.", failed: "Não foi possível definir a conta de envio." },
    );
    const isCurrent = template().eventType === eventType && template().channel === channel;
    if (!isSaved && isCurrent && account.value === integrationId) account.value = before;
  }

  return { account, load, change };
}
