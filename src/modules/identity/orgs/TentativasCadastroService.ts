import { OrgService } from "#schema/org/org_calls.js";
import { SignupService } from "#schema/org/signup_calls.js";
import { UserService } from "#schema/user/user_calls.js";
import type { ListSignupAttemptsRequestJson, SignupAttemptJson } from "#schema/org/signup_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";

const parameters = ["dataInicial", "dataFinal", "operation", "result", "reason", "busca"] as const;

export type AttemptFilter = { [Name in (typeof parameters)[number]]?: ListSignupAttemptsRequestJson[Name] | "" };

/** Sign-ups and what was decided about them; for the maker's staff. */
export class TentativasCadastroService extends BaseService<SignupAttemptJson> {
  private readonly once = new OnceKeys();

  async listar(filter: AttemptFilter): Promise<SignupAttemptJson[]> {
    const query = new URLSearchParams();
    for (const name of parameters) if (filter[name]) query.set(name, filter[name]);
    const { data } = await this.GET(`${SignupService.listAttempts.path}?${query}`);
    return data?.attempts ?? [];
  }

  async liberar(orgId: string): Promise<void> {
    await this.call(SignupService.releaseReview, { orgId }, { once: this.once.of(orgId) });
  }

  async bloquear(orgId: string, reason: string): Promise<void> {
    await this.call(OrgService.blockOrg, { orgId, reason });
  }

  async desbloquear(orgId: string): Promise<void> {
    await this.call(OrgService.unblockOrg, { orgId });
  }

  async blockAccount(userId: string, reason: string): Promise<void> {
    await this.call(UserService.blockUser, { id: userId, reason });
  }

  async unblockAccount(userId: string): Promise<void> {
    await this.call(UserService.unblockUser, { id: userId });
  }
}
