import type {
  ConviteEnviadoJson,
  MudancaContadorJson,
  RespondeSugestaoResponseJson,
  RespostaSugestaoJson,
  SugestaoContadorResponseJson,
} from "#schema/parceiro/empresa_pb.js";
import { ParceiroEmpresaService as calls } from "#schema/parceiro/empresa_calls.js";
import { BaseService } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";

/** The company's side: who may follow it as its accountant. */
export class ParceiroEmpresaService extends BaseService {
  async invite(orgId: string, once?: OnceKey): Promise<ConviteEnviadoJson[]> {
    return (await this.call(calls.convidaContador, { orgIds: [orgId] }, { once })).enviados ?? [];
  }

  async revoke(orgId: string): Promise<void> {
    await this.call(calls.revogaContador, { orgId });
  }

  /** Who could follow the company, and who decided it; the newest first. */
  async historico(orgId: string): Promise<MudancaContadorJson[]> {
    return (await this.call(calls.historicoContador, { orgId })).mudancas ?? [];
  }

  /** `campos` is empty when the accountant suggests nothing. */
  async sugestao(
    orgId: string,
  ): Promise<SugestaoContadorResponseJson & Required<Pick<SugestaoContadorResponseJson, "campos">>> {
    const answer = await this.call(calls.sugestaoContador, { orgId });
    return { ...answer, campos: answer.campos ?? [] };
  }

  /** `aplicar` names the suggestion that was on the screen. */
  async respondeSugestao(
    orgId: string,
    aplicar: RespostaSugestaoJson,
  ): Promise<RespondeSugestaoResponseJson & { mensagem: string }> {
    const answer = await this.call(calls.respondeSugestao, { orgId, aplicar });
    return { ...answer, mensagem: answer.mensagem ?? "" };
  }
}
