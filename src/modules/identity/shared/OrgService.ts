import type { Call } from "#schema/call.js";
import { OrgService as calls } from "#schema/org/org_calls.js";
import type { GetOrgDeletionResponseJson, OrgJson } from "#schema/org/org_pb.js";
import { OrgGroupService } from "#schema/org/org_group_calls.js";
import type { GetOrgGroupResponseJson, OrgGroupJson, VerifyOrgGroupResponseJson } from "#schema/org/org_group_pb.js";
import { RevendaService } from "#schema/org/white_label_calls.js";
import type { WhiteLabelJson, WhiteLabelStatusJson } from "#schema/org/white_label_pb.js";
import { askingForReview } from "@/core/config/documentReview";
import { formatDocument } from "@/core/kit/company/document";
import { useAppStore } from "@/core/stores/app";
import { onlyCpfCnpj } from "@/core/format/text";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { CallOptions } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";
import { orgStatusText } from "./orgStatus";

export type Brand = Pick<
  WhiteLabelJson,
  "systemName" | "logoUrl" | "logoSmallUrl" | "faviconUrl" | "domain" | "siteUrl" | "footerText"
>;

/** Companies: their records and groups, and what a reseller and the maker decide about them. */
export class OrgService extends BaseCrudService<OrgJson> {
  readonly hasHistory = false;
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls: {
        list: calls.listOrg,
        get: calls.getOrg,
        create: calls.createOrg,
        update: calls.updateOrg,
        delete: calls.deleteOrg,
      },
      entityKey: "org",
      filterModule: "org",
      findGridColumns: [
        { name: "name", caption: "Razão Social", width: "*", minWidth: 220 },
        { name: "name2", caption: "Nome Fantasia", width: 220 },
        {
          name: "cpfCnpj",
          caption: "CNPJ/CPF",
          width: 160,
          calculateCellValue: ({ cpfCnpj }) => formatDocument(cpfCnpj ?? ""),
        },
        { name: "endCidade", caption: "Cidade", width: 160 },
        { name: "endUf", caption: "UF", width: 60 },
        {
          name: "status",
          caption: "Status",
          width: 110,
          alignment: "center",
          calculateCellValue: ({ status }) => orgStatusText(status),
        },
        { name: "createdAt", caption: "Criado em", type: "date", width: 110 },
      ],
      findFilters: [{ name: "main", label: "Buscar nome, CNPJ ou código", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): OrgJson {
    return { cpfCnpj: "", ie: "", simples: false, name: "", name2: "", telefone: "", email: "" };
  }

  override setModel(org: OrgJson): void {
    org.cpfCnpj = formatDocument(org.cpfCnpj ?? "");
  }

  override prepareRecord(org: OrgJson): OrgJson {
    return { ...org, cpfCnpj: onlyCpfCnpj(org.cpfCnpj) };
  }

  override call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ) {
    const { verb, path } = calls.updateOrg;
    if (method.verb !== verb || method.path !== path) return super.call(method, request, options);
    return askingForReview((acceptsReview) =>
      super.call(method, acceptsReview ? { ...request, acceptsReview } : request, options),
    );
  }

  /** The companies in which the user works, also those that are closed to him now. */
  async listOwn(): Promise<OrgJson[]> {
    return (await this.call(calls.listOrg, { own: true })).orgList ?? [];
  }

  /** The group of the current company, with its companies; `group` is missing while it has none. */
  getGroup(): Promise<GetOrgGroupResponseJson> {
    return this.call(OrgGroupService.get, {});
  }

  saveGroup(group: OrgGroupJson) {
    return this.call(OrgGroupService.save, { group }, { once: this.once.of("group", JSON.stringify(group)) });
  }

  deleteGroup() {
    return this.call(OrgGroupService.delete, {}, { once: this.once.of("no group") });
  }

  /** Compares the shared registers; unless it is a dry run, the newest of each record goes to the other companies. */
  verifyGroup(dryRun: boolean): Promise<VerifyOrgGroupResponseJson> {
    return this.call(OrgGroupService.verify, { dryRun }, { timeout: 300_000 });
  }

  bloqueia(orgId: string, reason: string) {
    return this.call(calls.blockOrg, { orgId, reason });
  }

  desbloqueia(orgId: string) {
    return this.call(calls.unblockOrg, { orgId });
  }

  /** Changes the company's code and returns the one now in force. */
  async alteraCodigo(orgId: string, code: string): Promise<string> {
    return (await this.call(calls.changeOrgCode, { orgId, code })).code ?? "";
  }

  /** Sets the address of the customer portal and returns it as stored. */
  async updatePortalAddress(slug: string): Promise<string> {
    const store = useAppStore();
    const { id } = store.currentOrg;
    const { slug: portalSlug = "" } = await this.call(calls.updatePortalSlug, { slug });
    // The portal's settings read it there when they open again.
    if (store.currentOrg.id === id) store.setCurrentOrg({ ...store.currentOrg, portalSlug });
    return portalSlug;
  }

  /** Asks for the end of the current company. Nothing happens before the e-mail to this address is answered. */
  async requestDeletion(): Promise<string> {
    return (await this.call(calls.requestOrgDeletion, {}, { once: this.once.of("deletion") })).email ?? "";
  }

  getDeletion(token: string): Promise<GetOrgDeletionResponseJson> {
    return this.call(calls.getOrgDeletion, { token });
  }

  /** Deletes for good; returns the company's name. */
  async confirmDeletion(token: string): Promise<string> {
    const once = this.once.of("deletion", token);
    return (await this.call(calls.confirmOrgDeletion, { token }, { once })).orgName ?? "";
  }

  /** Gives a company to another reseller; returns the server's words. */
  async transfereRevenda(orgId: string, revendaId: string): Promise<string> {
    const once = this.once.of("reseller", orgId, revendaId);
    return (await this.call(RevendaService.mudaRevenda, { orgId, revendaId }, { once })).msg ?? "";
  }

  /** The support that all companies of this reseller receive. */
  async saveRevendaSupport(support: { chatJavascriptCode: string; supportInfo: string }): Promise<void> {
    await this.call(RevendaService.updateSupport, support);
  }

  /** The reseller's brand, with the name now in force for its companies. */
  async getRevendaWhiteLabel(): Promise<WhiteLabelJson & { activeSystemName?: string }> {
    const { whiteLabel, activeSystemName } = await this.call(RevendaService.getWhiteLabel, {});
    return { ...whiteLabel, activeSystemName };
  }

  /** Sends a brand for the maker's approval. */
  async saveRevendaWhiteLabel(brand: Brand): Promise<WhiteLabelJson> {
    const once = this.once.of("brand", JSON.stringify(brand));
    return (await this.call(RevendaService.updateWhiteLabel, brand, { once })).whiteLabel ?? {};
  }

  /** `seenAt`: the last step in the history of the brand that was looked at. */
  async reviewWhiteLabel(
    revendaId: string,
    status: WhiteLabelStatusJson,
    note: string,
    seenAt?: string,
  ): Promise<WhiteLabelJson> {
    const review = { revendaId, status, note, seenAt };
    const once = this.once.of("review", JSON.stringify(review));
    return (await this.call(RevendaService.reviewWhiteLabel, review, { once })).whiteLabel ?? {};
  }
}
