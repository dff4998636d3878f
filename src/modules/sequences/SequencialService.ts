import { SequencialService as calls } from "#schema/sequencial/sequencial_calls.js";
import type { GetNextResponseJson, SequencialJson } from "#schema/sequencial/sequencial_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { UpdateParams } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";

const settings = ["name", "prefix", "digits", "daily_reset", "monthly_reset"];

export class SequencialService extends BaseCrudService<SequencialJson> {
  /** A number whose answer was lost is answered again, so that the sequence has no gap. */
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "sequencial",
      filterModule: "sequencial",
      findGridColumns: [
        { name: "name", caption: "Nome", width: "*" },
        { name: "prefix", caption: "Prefixo", width: 120 },
        { name: "currentSequence", caption: "Último número", type: "number", decimals: 0, width: 140 },
        { name: "dailyReset", caption: "Reinicia por dia", type: "boolean", width: 140 },
        { name: "monthlyReset", caption: "Reinicia por mês", type: "boolean", width: 140 },
      ],
      findFilters: [{ name: "main", label: "Buscar sequência", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): SequencialJson {
    return { name: "", prefix: "", digits: 6, currentSequence: 0, dailyReset: false, monthlyReset: false };
  }

  /**
   * Leaves the counter out unless the user typed it: it moves on while a form is open, and writing an old value back
   * would hand out numbers twice.
   */
  override crudUpdate(params: UpdateParams = {}) {
    const typed = this.record.currentSequence !== this.oldRecord.currentSequence;
    return super.crudUpdate({ updateMaskPaths: typed ? [...settings, "current_sequence"] : settings, ...params });
  }

  getNext(id: string, quantity: number): Promise<GetNextResponseJson> {
    return this.call(calls.getNext, { id, quantity }, { once: this.once.of(id, String(quantity)) });
  }
}
