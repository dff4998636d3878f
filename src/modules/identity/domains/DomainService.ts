/*
 * Describes the list, filter and blank record of a company's domains to BaseCrudService and sends
 * the operations beyond plain editing. Validating, checking, activating and deactivating work on
 * the record currently loaded and send nothing but its id, so edits not yet saved do not travel
 * with them. Resolving a host and listing available domains depend on their argument alone.
 */
import { DomainService as calls } from "#schema/domain/domain_calls.js";
import type { DomainJson, ValidateDomainResponseJson } from "#schema/domain/domain_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { usageText } from "./domainStates";

/** What an action on a domain answers. */
export type DomainAnswer = ValidateDomainResponseJson;

/** Host names of the company's own. */
export class DomainService extends BaseCrudService<DomainJson> {
  constructor() {
    super({
      calls,
      entityKey: "domain",
      filterModule: "domain",
      findGridColumns: [
        { name: "hostname", caption: "Domínio", width: "*", minWidth: 240, openRecordLink: true },
        { name: "status", caption: "Situação", width: 170 },
        {
          name: "usageType",
          caption: "Uso",
          width: 170,
          // The cell shows the Portuguese name in place of the enum value, and stays empty for a
          // usage that has no name.
          calculateCellValue: ({ usageType }: DomainJson) => usageText(usageType),
        },
        { name: "sslStatus", caption: "Certificado", width: 130 },
        { name: "lastCheckedAt", caption: "Verificado em", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 150 },
      ],
      findFilters: [{ name: "main", label: "Buscar domínio", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): DomainJson {
    return { hostname: "", description: "", usageType: "DOMAIN_USAGE_TYPE_STORE" };
  }

  /**
   * Read anew at each action, so the id follows whichever record is loaded. An unsaved record
   * gives an empty id; useDomainActions stops such an action before it gets here.
   */
  private get subject() {
    return { id: this.record.id ?? "" };
  }

  validateDomain(): Promise<DomainAnswer> {
    return this.call(calls.validateDomain, this.subject);
  }

  checkStatus(): Promise<DomainAnswer> {
    return this.call(calls.checkDomainStatus, this.subject);
  }

  activateDomain(): Promise<DomainAnswer> {
    return this.call(calls.activateDomain, this.subject);
  }

  deactivateDomain(): Promise<DomainAnswer> {
    return this.call(calls.deactivateDomain, this.subject);
  }

  resolveDomain(host: string) {
    return this.call(calls.resolveDomain, { host });
  }

  /** Working domains that lead nowhere yet, for a store that looks for its address. */
  async listAvailableDomains(targetType: DomainJson["targetType"]): Promise<DomainJson[]> {
    // An answer without a list becomes an empty array, so callers can loop over it directly.
    return (await this.call(calls.listAvailableDomains, { targetType })).domainList ?? [];
  }
}
