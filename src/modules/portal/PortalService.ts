import { PortalService as calls } from "#schema/portal/portal_calls.js";
import type { ListDocumentsRequestJson, PortalAddressJson, RegisterRequestJson } from "#schema/portal/portal_pb.js";
import { onlyCpfCnpj } from "@/core/format/text";
import { BaseService } from "@/core/services/BaseService";
import type { ErrorRecord } from "@/core/services/errors";
import { normalizeAddress, normalizeConfirmacao, normalizeContrato, normalizeOrdemServico, normalizePedido, normalizePerfil, normalizeRecebimento, normalizeResumo, normalizeTitulo, type Raw } from "./records";
import { endPortalSession, keepPortalToken, startPortalSession, usePortalSession } from "./session";

export * from "./records";
export { clearPortalSession, endPortalSession, getStoredPortalOrgId, usePortalSession } from "./session";

export interface DocumentPage<Item> {
  items: Item[];
  hasMore: boolean;
}

/** A service order has no payment address of its own shape: it is paid like an order. */
const payable = (order: Raw) => Object.assign(normalizeOrdemServico(order), { checkoutUrl: normalizeAddress(order.checkoutUrl) });

/** Where the sign-in page brings the customer back to. */
export const loginRoute = (redirect = "") => ({ path: "/portal/login", query: redirect && redirect !== "/portal" ? { redirect } : {} });

/** How every page of the portal reaches the gateway. It sends the customer's token, never one of the staff. */
class Portal extends BaseService {
  constructor() {
    const session = usePortalSession();
    super({ getHeaders: () => (session.token ? { "Portal-Token": session.token } : ({} as Record<string, string>)) });
  }

  /** A session that has ended leads to the door, unless a newer one has begun meanwhile. */
  override async _executeRequest(...given: Parameters<BaseService["_executeRequest"]>): ReturnType<BaseService["_executeRequest"]> {
    const { token } = usePortalSession();
    try {
      return await super._executeRequest(...given);
    } catch (failure) {
      if ((failure as ErrorRecord).code === "SESSION_EXPIRED" && token && token === usePortalSession().token) {
        endPortalSession();
        void this.router?.push(loginRoute(this.router.currentRoute.value.fullPath));
      }
      throw failure;
    }
  }

  async login(orgId: string, login: string, password: string, captchaToken = ""): Promise<Raw> {
    const text = login.trim();
    const isEmail = text.includes("@");
    const { data } = await this.post("/portal/login", {
      org_id: orgId,
      email: isEmail ? text : "",
      // A CNPJ may have letters.
      cpf_cnpj: isEmail ? "" : onlyCpfCnpj(text),
      password,
      ...(captchaToken && { captcha_token: captchaToken }),
    });
    if (data?.token) startPortalSession(data.token, data.user, orgId);
    return data ?? {};
  }

  async logout(): Promise<void> {
    // He is out in any case.
    await this.call(calls.logout, {}).catch((failure: unknown) => console.warn("A sessão não foi encerrada no servidor:", failure));
    endPortalSession();
  }

  findCompany = (request: { orgId?: string; identification?: string; slug?: string }) => this.call(calls.company, request).then(({ company }) => company!);
  register = (request: RegisterRequestJson) => this.call(calls.register, request);
  forgotPassword = (orgId: string, login: string, captchaToken: string) => this.call(calls.forgotPassword, { orgId, login, captchaToken });
  openPasswordLink = (token: string) => this.call(calls.openPasswordLink, { token });

  /** Signs in at once, unless the company has to approve the account. */
  async setPassword(token: string, password: string): Promise<string> {
    const answer = await this.call(calls.setPassword, { token, password });
    if (answer.token) startPortalSession(answer.token, answer.user, "");
    return answer.message ?? "";
  }

  getMySections = () => this.call(calls.getSections, {});
  getDashboard = async () => normalizeResumo(await this.call(calls.getDashboard, {}));
  getProfile = async () => normalizePerfil(await this.call(calls.getProfile, {}));
  updateProfile = async (changes: { name: string; phone: string; email?: string; address: PortalAddressJson }) => normalizePerfil(await this.call(calls.updateProfile, changes));

  async changePassword(currentPassword: string, newPassword: string): Promise<void> {
    const { token } = await this.call(calls.changePassword, { currentPassword, newPassword });
    if (token) keepPortalToken(token);
  }

  async listOrders(query: ListDocumentsRequestJson) {
    const { orders = [], hasMore = false } = await this.call(calls.listOrders, query);
    return { items: orders.map(normalizePedido), hasMore };
  }
  getOrder = async (id: string) => normalizePedido((await this.call(calls.getOrder, { id })).order!);
  printOrder = async (id: string) => (await this.call(calls.printOrder, { id })).file ?? "";

  async confirmOrderReceipt(id: string) {
    const { data } = await this.post(`/portal/orders/${encodeURIComponent(id)}/confirm-receipt`, { id });
    return normalizeConfirmacao(data ?? {});
  }

  async listServiceOrders(query: ListDocumentsRequestJson) {
    const { orders = [], hasMore = false } = await this.call(calls.listServiceOrders, query);
    return { items: orders.map(payable), hasMore };
  }
  getServiceOrder = async (id: string) => payable((await this.call(calls.getServiceOrder, { id })).order!);
  printServiceOrder = async (id: string) => (await this.call(calls.printServiceOrder, { id })).file ?? "";

  async listAuthorizations(query: ListDocumentsRequestJson) {
    const { orders = [], hasMore = false } = await this.call(calls.listAuthorizations, query);
    return { items: orders.map(normalizePedido), hasMore };
  }
  getAuthorization = async (id: string) => normalizePedido((await this.call(calls.getAuthorization, { id })).order!);
  printAuthorization = async (id: string) => (await this.call(calls.printAuthorization, { id })).file ?? "";

  async listContracts(query: ListDocumentsRequestJson) {
    const { contracts = [], hasMore = false } = await this.call(calls.listContracts, query);
    return { items: contracts.map(normalizeContrato), hasMore };
  }
  getContract = async (id: string) => normalizeContrato((await this.call(calls.getContract, { id })).contract!);

  async listReceivables() {
    const { receivables = [], totalAberto = 0, totalVencido = 0, hasMore = false } = await this.call(calls.listReceivables, {});
    return { items: receivables.map(normalizeTitulo), totalAberto: Number(totalAberto), totalVencido: Number(totalVencido), hasMore };
  }
  payReceivable = async (id: string) => normalizeAddress((await this.call(calls.payReceivable, { id })).checkoutUrl);

  async listReceipts(query: Raw = {}) {
    const { data } = await this.post("/portal/receipts/list", query);
    const answer: Raw = data ?? {};
    return {
      hasMore: Boolean(answer.hasMore ?? answer.has_more),
      items: (Array.isArray(answer.receipts) ? answer.receipts : []).map(normalizeRecebimento),
      totalAReceber: Number(answer.totalAReceber ?? answer.total_a_receber ?? 0),
      totalVencido: Number(answer.totalVencido ?? answer.total_vencido ?? 0),
      totalRecebido: Number(answer.totalRecebido ?? answer.total_recebido ?? 0),
    };
  }
}

export const PortalService = new Portal();
