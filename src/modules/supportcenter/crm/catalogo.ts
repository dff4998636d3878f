/*
 * Asks the server to read and change the CRM settings, and to create or link contacts, activities,
 * tasks and deals for a support case. A method makes one request through the inherited call and
 * fills what the answer lacks with empty values, while the catalog and the deal suggestion pass
 * through unchanged. Writes that can end up queued come back as a Feito, shaped by done. Their
 * optional OnceKey belongs to the caller, who hands in the same one again when retrying.
 */
import { CaseAssistanceService as assistance } from "#schema/supportcenter/case/assistance_calls.js";
import { CrmService as calls } from "#schema/supportcenter/crm/crm_calls.js";
import type {
  CreateCrmDealRequestJson,
  CreateCrmTaskRequestJson,
  CrmConfigJson,
  CrmContactJson,
  CrmContextJson,
  CrmDealJson,
  CrmProviderJson,
  GetCrmCatalogResponseJson,
  LogCrmActivityRequestJson,
  SuggestCrmDealResponseJson,
} from "#schema/supportcenter/crm/crm_pb.js";
import { BaseService } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";

export type Catalogo = GetCrmCatalogResponseJson;
export type SugestaoDeNegocio = SuggestCrmDealResponseJson;

export interface Feito {
  context: CrmContextJson;
  /** The CRM could not be reached: the entry is queued and sent later. */
  queued: boolean;
}

/**
 * Keeps two members of an answer and drops the rest. A missing queued counts as false, so {}
 * becomes { context: {}, queued: false }.
 */
const done = ({ context = {}, queued = false }: { context?: CrmContextJson; queued?: boolean }): Feito => ({
  context,
  queued,
});

/** A CRM answers in its own time. */
const PATIENCE = 30_000;

/** Hands conversations over to the CRM in which the company keeps its customers. */
export class CrmHandOffService extends BaseService {
  async getConfig(): Promise<{ config: CrmConfigJson; providers: CrmProviderJson[] }> {
    // With skipDedup this read is not joined to an identical one still under way, which may have
    // begun before a save.
    const { config = {}, providers = [] } = await this.call(calls.getConfig, {}, { skipDedup: true });
    return { config, providers };
  }

  async updateConfig(config: CrmConfigJson): Promise<CrmConfigJson> {
    return (await this.call(calls.updateConfig, { config })).config ?? {};
  }

  async testConnection(config: CrmConfigJson) {
    // The config to try travels in the request, so a form can pass values that it has not saved
    // yet.
    const {
      ok = false,
      message = "",
      pendingSent = 0,
    } = await this.call(calls.testConnection, { config }, { timeout: PATIENCE });
    return { ok, message, pendingSent };
  }

  getCatalog(): Promise<Catalogo> {
    return this.call(calls.getCatalog, {}, { timeout: PATIENCE });
  }

  async getContext(caseId: string): Promise<CrmContextJson> {
    return (await this.call(calls.getContext, { caseId }, { timeout: PATIENCE, skipDedup: true })).context ?? {};
  }

  async linkContact(caseId: string, contactId: string): Promise<CrmContextJson> {
    return (await this.call(calls.linkContact, { caseId, contactId }, { timeout: PATIENCE })).context ?? {};
  }

  async searchContacts(text: string): Promise<CrmContactJson[]> {
    return (await this.call(calls.searchContacts, { text }, { timeout: PATIENCE })).contacts ?? [];
  }

  async createContact(caseId: string, contact: Omit<CrmContactJson, "id"> = {}, once?: OnceKey): Promise<Feito> {
    // Without contact details only the caseId goes out. The details are spread into the same
    // object, so they must not bring a caseId of their own.
    return done(await this.call(calls.createContact, { caseId, ...contact }, { once, timeout: PATIENCE }));
  }

  async logActivity(
    caseId: string,
    activity: Omit<LogCrmActivityRequestJson, "caseId">,
    once?: OnceKey,
  ): Promise<Feito> {
    return done(await this.call(calls.logActivity, { caseId, ...activity }, { once, timeout: PATIENCE }));
  }

  async createTask(caseId: string, task: Omit<CreateCrmTaskRequestJson, "caseId">, once?: OnceKey): Promise<Feito> {
    return done(await this.call(calls.createTask, { caseId, ...task }, { once, timeout: PATIENCE }));
  }

  async createDeal(
    caseId: string,
    deal: Omit<CreateCrmDealRequestJson, "caseId">,
    once?: OnceKey,
  ): Promise<Feito & { deal: CrmDealJson }> {
    const answer = await this.call(calls.createDeal, { caseId, ...deal }, { once, timeout: PATIENCE });
    // done leaves the deal out, so it is added again here. An answer without one gives {}, and
    // callers must expect its members to be missing.
    return { ...done(answer), deal: answer.deal ?? {} };
  }

  suggestDeal(caseId: string): Promise<SugestaoDeNegocio> {
    // Sets no timeout of its own, so the default of call applies instead of PATIENCE.
    return this.call(calls.suggestDeal, { caseId }, { skipDedup: true });
  }

  /** What an AI makes of the conversation. */
  async resumeIa(caseId: string, excludeInternal: boolean): Promise<string> {
    return (
      (await this.call(assistance.summarize, { caseId, excludeInternal }, { timeout: 90_000, skipDedup: true }))
        .resumo ?? ""
    );
  }
}
