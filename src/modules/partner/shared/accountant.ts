/** An accountant follows the company through the partner portal under one e-mail; a new one ends that. */
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";

const PREFIX = "CONTADOR_ACOMPANHAMENTO_SITUACAO_";

export const situacaoContador = (config?: ConfigJson): string =>
  (config?.dfe?.contador?.acompanhamento?.situacao ?? "").replace(PREFIX, "");

const emailOf = (config: ConfigJson) => (config.dfe?.contador?.email ?? "").trim().toLowerCase();

/** What the change of the accountant's e-mail would end; nothing when it ends nothing. */
export function avisoTrocaContador(edited: ConfigJson, loaded: ConfigJson): string | undefined {
  const before = emailOf(loaded);
  if (!before || before === emailOf(edited)) return undefined;
  const noted = "A alteração fica registrada na auditoria da empresa.";
  switch (situacaoContador(edited)) {
    case "ATIVO":
      return `Ao salvar com outro e-mail, o contador que acompanha esta empresa pelo portal com ${before} perde o acesso. ${noted}`;
    case "CONVIDADO":
      return `Ao salvar com outro e-mail, o convite enviado para ${before} deixa de valer. ${noted}`;
    default:
      return undefined;
  }
}

/** True when the settings may be saved. */
export async function confirmaTrocaContador(
  service: { record: ConfigJson; oldRecord: ConfigJson },
  confirm: typeof $confirm,
): Promise<boolean> {
  const warning = avisoTrocaContador(service.record, service.oldRecord);
  if (!warning) return true;
  const options = { confirmButtonText: "Salvar assim mesmo", cancelButtonText: "Cancelar", type: "warning" } as const;
  return agrees(confirm(warning, "O e-mail do contador mudou", options));
}
