import { AutomationService as calls } from "#schema/supportcenter/automation/automation_calls.js";
import type { AutomationJson } from "#schema/supportcenter/automation/automation_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { OnceKey } from "@/core/services/once";
import { fieldNameOf } from "@/core/format/text";
import { copiaRegra, novaRegraAutomacao, type RegraAutomacao } from "../shared/automationRules";

const sent = ({ id, ...rule }: RegraAutomacao): AutomationJson => ({ ...rule, id: id ?? "" });

/** Rules by which the support center acts by itself. */
export class AutomationService extends BaseService<RegraAutomacao> {
  override resourceUrl = "/supportcenter/automations";
  override filterModule = "supportcenter.automation";
  /** Idempotency key: a retry does not store a new rule twice. */
  private readonly once = new OnceKey();

  override getModel(): RegraAutomacao {
    return novaRegraAutomacao();
  }

  /** In the order in which people see them. */
  async listar(widgetConfigId = ""): Promise<RegraAutomacao[]> {
    const { automationList = [] } = await this.call(
      calls.list,
      { filter: {}, ...(widgetConfigId && { widgetConfigId }) },
      { skipDedup: true },
    );
    return automationList.map((rule) => copiaRegra(rule));
  }

  /** Saves only the changed members of a stored rule: a colleague may have switched it off meanwhile. */
  async salvar(rule: RegraAutomacao, before?: RegraAutomacao): Promise<RegraAutomacao> {
    if (rule.id) {
      const names = (Object.keys(rule) as (keyof RegraAutomacao)[]).filter(
        (name) => JSON.stringify(rule[name]) !== JSON.stringify(before?.[name]),
      );
      if (!names.length) return rule;
      const paths = names.map(fieldNameOf);
      return copiaRegra(
        (await this.call(calls.update, { id: rule.id, automation: sent(rule), updateMask: { paths } })).automation!,
      );
    }
    const { automation } = await this.call(calls.create, { automation: sent(rule) }, { once: this.once });
    this.once.renew();
    return copiaRegra(automation!);
  }

  /** Nothing else of the rule changes: somebody may be at work on it. */
  async ligar(id: string, active: boolean): Promise<void> {
    await this.call(calls.update, { id, automation: { active }, updateMask: { paths: ["active"] } });
  }

  async excluir(id: string): Promise<void> {
    await this.call(calls.delete, { id });
  }

  async execucoes(automationId: string, beforeId = "") {
    const { runs = [], hasMore = false } = await this.call(
      calls.pageRuns,
      { automationId, beforeId },
      { skipDedup: true },
    );
    return { runs, hasMore };
  }

  async testar(rule: RegraAutomacao, caseNumber: number) {
    const { runs = false, lines = [] } = await this.call(
      calls.test,
      { automation: sent(rule), caseNumber: String(caseNumber) },
      { skipDedup: true },
    );
    return { runs, lines };
  }
}
