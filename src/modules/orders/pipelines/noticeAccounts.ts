/** Which account sends the notices of a pipeline's stages to customers. */
import { reactive } from "vue";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { IntegrationsService, isOperational } from "@/modules/integrations/shared/IntegrationsService";
import { MessageTemplateService } from "@/modules/messages/shared/MessageTemplateService";
import type { EditedPipeline } from "@/modules/orders/AcompanhamentoService";
import { customerMessage, noticeChannels } from "@/modules/orders/shared/stageRules";

type NoticeChannel = (typeof noticeChannels)[number];
export interface Notice {
  key: string;
  evento: string;
  channel: NoticeChannel;
}

/**
 * Each message that the pipeline sends to customers, by each of its channels. Those of quotes are not asked for:
 * whoever sends a quote chooses its account.
 */
export function noticesOf({ type, etapas = [] }: EditedPipeline): Notice[] {
  if (type === "QUOTE") return [];
  const rules = etapas.flatMap(({ regras = [] }) => regras).filter(({ avisaCliente }) => avisaCliente);
  return rules.flatMap((rule) => {
    const { value, evento } = customerMessage(rule.mensagem);
    return noticeChannels
      .filter(({ flag }) => rule[flag])
      .map((channel) => ({ key: `${value}|${channel.flag}`, evento, channel }));
  });
}

export interface Outcome {
  text: string;
  isProblem: boolean;
}

export function outcomeOf(isWhatsapp: boolean, integrationId: string, accounts: readonly IntegrationJson[]): Outcome {
  const chosen = accounts.find(({ id }) => id === integrationId);
  if (chosen) return { text: `Sai por ${chosen.name}`, isProblem: false };
  if (integrationId && (isWhatsapp || integrationId !== "system_smtp"))
    return { text: "A conta escolhida no modelo de mensagem está desconectada: o aviso não sai", isProblem: true };
  const usual = integrationId ? undefined : (accounts.find(({ isDefault }) => isDefault) ?? accounts[0]);
  if (usual)
    return {
      text: accounts.length > 1 ? `Sai por ${usual.name}, a conta padrão` : `Sai por ${usual.name}`,
      isProblem: false,
    };
  return isWhatsapp
    ? { text: "Nenhuma conta de WhatsApp conectada: o aviso não sai", isProblem: true }
    : { text: "Sai pelo e-mail do sistema", isProblem: false };
}

/** Asks once for each notice, until the editor is shown anew. */
export function useNoticeAccounts() {
  const entries = reactive(new Map<string, Outcome | "pending">());
  const templates = new MessageTemplateService();
  const integrations = new IntegrationsService();
  let round = 0;

  async function ask({ key, evento, channel }: Notice) {
    const own = round;
    entries.set(key, "pending");
    try {
      const [[template], accounts] = await Promise.all([
        templates.listFor({ eventType: evento, channel: channel.channel }),
        integrations.listAll({ channels: [channel.channel] }),
      ]);
      if (own === round)
        entries.set(
          key,
          outcomeOf(channel.flag === "porWhatsapp", template?.integrationId ?? "", accounts.filter(isOperational)),
        );
    } catch (failure) {
      console.error("Erro ao consultar a conta de envio da regra:", failure);
    }
  }

  return {
    entries,
    check: (pipeline: EditedPipeline) => {
      for (const notice of noticesOf(pipeline)) if (!entries.has(notice.key)) void ask(notice);
    },
    forget: () => {
      round++;
      entries.clear();
    },
  };
}
