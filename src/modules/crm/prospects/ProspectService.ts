/*
 * Searches for companies under a set of filters, keeps the found rows with a selection among them,
 * and saves chosen ones as leads, with deals where the options ask for them. A search replaces
 * rows and total together. The selection is held as ids and becomes rows only on reading. Contact
 * data of a person are written into the row object itself, so whoever holds that row sees them.
 */
import { ProspectService as calls } from "#schema/crm_prospect/crm_prospect_calls.js";
import type { PersonJson, ProspectJson, SaveAsLeadsResponseJson } from "#schema/crm_prospect/crm_prospect_pb.js";
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { hasErrorCode } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { PipelineService } from "../shared/PipelineService";

interface ProspectFilters {
  name: string;
  cnpj: string;
  cnae: string;
  state: string;
  porte: string;
}

export type ProspectRow = ProspectJson & { sent?: boolean };

export interface SaveOptions {
  createDeal?: boolean;
  pipelineId?: string;
  stageId?: string;
  expectedValue?: number;
  responsibleId?: string;
  responsibleName?: string;
}

/** Companies that could become customers. */
export class ProspectService extends BaseService {
  filters: ProspectFilters = { name: "", cnpj: "", cnae: "", state: "", porte: "" };
  results: ProspectRow[] = [];
  total = 0;
  pipelines: PipelineJson[] = [];
  selectedIds: string[] = [];
  private lastSearch = 0;

  get selectedItems(): ProspectRow[] {
    // Ids that a later search no longer finds stay in selectedIds but yield no row here.
    return this.results.filter(({ id }) => this.selectedIds.includes(id!));
  }

  clearSelection(): void {
    this.selectedIds = [];
  }

  async search(): Promise<void> {
    const run = ++this.lastSearch;
    const { prospects = [], total = 0 } = await this.call(calls.search, { ...this.filters });
    // If search 1 answers after search 2 has begun, lastSearch is already 2 and the late answer is
    // dropped.
    if (run !== this.lastSearch) return;
    this.results = prospects;
    this.total = total;
  }

  /** What the source tells of somebody stands in the row and among the company's people: nobody pays for him twice. */
  async reveal(row: ProspectRow, { name = "" }: PersonJson): Promise<boolean> {
    const { person } = await this.revealPerson(name, row.tradeName || row.companyName || "", row.domain);
    // With neither e-mail nor phone found, the row stays as it was.
    if (!person?.email && !person?.phone) return false;
    const known = row.people?.filter((one) => one.name === name) ?? [];
    // The row is a target too when it bears this name itself. A source that knows only the phone
    // leaves an e-mail that is already there.
    for (const one of row.name === name ? [row, ...known] : known)
      Object.assign(one, { email: person.email || one.email, phone: person.phone || one.phone });
    return true;
  }

  revealPerson(name: string, companyName: string, companyDomain?: string) {
    return this.call(calls.revealPerson, { name, companyName, ...(companyDomain && { companyDomain }) });
  }

  async saveAsLeads(
    prospects: readonly ProspectRow[],
    options: SaveOptions,
    once: OnceKey,
  ): Promise<SaveAsLeadsResponseJson> {
    // ProspectJson has no sent, so it is taken off each row. Both tries pass the same once key.
    const send = () =>
      this.call(
        calls.saveAsLeads,
        { prospects: prospects.map(({ sent: _, ...prospect }) => prospect), ...options },
        { once },
      );
    try {
      return await send();
    } catch (failure) {
      // An earlier try has come through, though its answer was lost. Companies are known again, so that only those chosen since then are new.
      if (!hasErrorCode(failure, "ALREADY_DONE")) throw failure;
      return send();
    }
  }

  async listPipelines(): Promise<void> {
    this.pipelines = await new PipelineService().crudList({});
  }

  source = () => this.call(calls.getSource, {});
  connectSource = (account: string, key: string) => this.call(calls.connectSource, { account, key });
}
