import type { ListSignupAttemptsRequestJson, SignupAttemptJson } from "#schema/org/signup_pb.js";
import { BaseService } from "@/core/services/BaseService";

const parameters = ["dataInicial", "dataFinal", "operation", "result", "reason", "busca"] as const;

export type AttemptFilter = { [Name in (typeof parameters)[number]]?: ListSignupAttemptsRequestJson[Name] | "" };

/** Sign-ups and what was decided about them; for the maker's staff. */
export class TentativasCadastroService extends BaseService<SignupAttemptJson> {
  async listar(filter: AttemptFilter): Promise<SignupAttemptJson[]> {
    const query = new URLSearchParams();
    for (const name of parameters) if (filter[name]) query.set(name, filter[name]);
    const { data } = await this.GET(`/orgs/signup-attempts?${query}`);
    return data?.attempts ?? [];
  }

  async liberar(orgId: string): Promise<void> {
    await this.POST(`/orgs/${orgId}/signup-review/release`, { orgId });
  }

  async bloquear(orgId: string, reason: string): Promise<void> {
    await this.POST(`/orgs/${orgId}/block`, { orgId, reason });
  }

  async desbloquear(orgId: string): Promise<void> {
    await this.POST(`/orgs/${orgId}/unblock`, { orgId });
  }

  async unblockAccount(userId: string): Promise<void> {
    await this.POST(`/users/${userId}/unblock`, { id: userId });
  }
}
