import { PlanoContaService as calls } from "#schema/planocontas/plano_contas_calls.js";
import type { PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { type ChartAccount, montaArvorePlanoContas } from "./chartTree";

/** The chart of accounts. */
export class PlanoContaService extends BaseCrudService<PlanoContaJson> {
  private readonly isPicking: boolean;

  /** Postings are given accounts that group no others. */
  constructor(isPicking = false) {
    super({
      calls,
      entityKey: "planoConta",
      findViewModes: isPicking ? ["list"] : [{ id: "tree", icon: "ri-node-tree", hint: "Árvore" }, "list"],
      findGridColumns: [
        { name: "codigo", caption: "Código", width: 120 },
        { name: "nome", caption: "Nome", width: "*", minWidth: 240 },
      ],
    });
    this.isPicking = isPicking;
  }

  override getModel(): PlanoContaJson {
    return { nome: "", parentId: "", monthlyBudgetOverrides: [] };
  }

  /** Loads all accounts without pages: with only a part of them, groups would look empty. */
  override async crudList({ page, limit: _limit, ...params }: ListParams = {}): Promise<ChartAccount[]> {
    if (page && page > 1) return [];
    if (!this.isPicking) return montaArvorePlanoContas(await super.crudList(params));
    // Only the whole tree tells which accounts are groups.
    const [all, found] = await Promise.all([super.crudList(), super.crudList(params)]);
    const groups = new Set(
      montaArvorePlanoContas(all)
        .filter(({ grupo }) => grupo)
        .map(({ id }) => id),
    );
    return montaArvorePlanoContas(found).filter(({ id }) => !groups.has(id));
  }

  async moverConta(id: string, parentId = "", afterId = ""): Promise<PlanoContaJson[]> {
    return (await this.call(calls.move, { id, parentId, afterId })).changed ?? [];
  }
}
