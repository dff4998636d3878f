import { PortalService as calls } from "#schema/portal/portal_calls.js";
import type {
  CreateAppointmentRequestJson,
  CreateAuthorizationRequestJson,
  CreatePublicAuthorizationResponseJson,
  DailyReportResponseJson,
  ListDocumentsRequestJson,
  PortalAddressJson,
  PortalDailyReportJson,
  PortalOfferJson,
  PortalVehicleJson,
  PortalWorkdayJson,
  RegisterRequestJson,
  SaveDailyReportRequestJson,
} from "#schema/portal/portal_pb.js";
import { onlyCpfCnpj } from "@/core/format/text";
import { PortalBaseService } from "@/core/services/PortalBaseService";
import { OnceKeys } from "@/core/services/once";
import { doneBefore } from "@/core/services/errors";
import { getDeviceId } from "@/core/session/device";
import {
  normalizeAbastecimento,
  normalizeAddress,
  normalizeConfirmacao,
  normalizeContrato,
  normalizeOrdemServico,
  normalizePedido,
  normalizePerfil,
  normalizeRecebimento,
  normalizeResumo,
  normalizeTitulo,
  type Raw,
} from "./records";
import { endPortalSession, keepPortalToken, loginOf, startPortalSession, usePortalSession } from "./shared/session";

export * from "./records";
export { clearPortalSession, endPortalSession, getStoredPortalOrgId, usePortalSession } from "./shared/session";

/** A service order has no payment address of its own shape: it is paid like an order. */
const payable = (order: Raw) =>
  Object.assign(normalizeOrdemServico(order), { checkoutUrl: normalizeAddress(order.checkoutUrl) });

/** Where the sign-in page brings the customer back to. */
export const loginRoute = (redirect = "") => ({
  path: "/portal/login",
  query: redirect && redirect !== "/portal" ? { redirect } : {},
});

/** How every page of the portal reaches the gateway. */
class Portal extends PortalBaseService {
  constructor() {
    super({
      header: "Portal-Token",
      token: () => usePortalSession().token,
      end: endPortalSession,
      loginRoute,
    });
  }

  async login(orgId: string, login: string, password: string, captchaToken = ""): Promise<Raw> {
    const { email, cpfCnpj } = loginOf(login);
    const { data } = await this.post("/portal/login", {
      org_id: orgId,
      email,
      cpf_cnpj: cpfCnpj,
      password,
      device_id: getDeviceId(),
      ...(captchaToken && { captcha_token: captchaToken }),
    });
    if (data?.token) startPortalSession(data.token, data.user, orgId);
    return data ?? {};
  }

  async logout(): Promise<void> {
    // The user is signed out here even if the server does not answer.
    await this.call(calls.logout, {}).catch((failure: unknown) =>
      console.warn("A sessão não foi encerrada no servidor:", failure),
    );
    endPortalSession();
  }

  findCompany = (request: { orgId?: string; identification?: string; slug?: string }) =>
    this.call(calls.company, request).then(({ company }) => company!);
  register = (request: RegisterRequestJson) => this.call(calls.register, request);
  forgotPassword = (orgId: string, login: string, captchaToken: string) =>
    this.call(calls.forgotPassword, { orgId, login, captchaToken });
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
  updateProfile = async (changes: { name: string; phone: string; email?: string; address: PortalAddressJson }) =>
    normalizePerfil(await this.call(calls.updateProfile, changes));

  async changePassword(currentPassword: string, newPassword: string): Promise<void> {
    const once = this.once.of("password", currentPassword, newPassword);
    const { token } = await this.call(calls.changePassword, { currentPassword, newPassword }, { once });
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
    const {
      receivables = [],
      totalAberto = 0,
      totalVencido = 0,
      hasMore = false,
    } = await this.call(calls.listReceivables, {});
    return {
      items: receivables.map(normalizeTitulo),
      totalAberto: Number(totalAberto),
      totalVencido: Number(totalVencido),
      hasMore,
    };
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
      sellerLink: normalizeAddress(answer.sellerLink),
    };
  }

  // --- What customers take out. A second try after a lost answer is still the first one's work.

  private readonly once = new OnceKeys();

  listOffers = async () => (await this.call(calls.listOffers, {})).offers ?? [];

  async createContract({ serviceId, valor = 0 }: PortalOfferJson, sellerId: string, termsAccepted: boolean) {
    const { contract } = await this.call(
      calls.createContract,
      { serviceId, sellerId, termsAccepted, expectedValue: valor },
      { once: this.once.of("contract", serviceId) },
    );
    return normalizeContrato(contract!);
  }

  /** Contracts without signing in, so the answer holds only what is needed to pay. */
  async createPublicContract(
    orgId: string,
    {
      serviceId,
      sellerId = "",
      termsAccepted = false,
      expectedValue,
    }: { serviceId: string; sellerId?: string; termsAccepted?: boolean; expectedValue?: number },
    form: PublicForm,
  ): Promise<Raw | null> {
    const { captchaToken, ...customer } = form;
    const body = {
      org_id: orgId,
      contract: {
        service_id: serviceId,
        ...(sellerId && { seller_id: sellerId }),
        ...(termsAccepted && { terms_accepted: true }),
        ...(expectedValue !== undefined && { expected_value: expectedValue }),
      },
      customer: publicCustomer(customer),
      captcha_token: captchaToken,
    };
    const once = this.once.of("public contract", serviceId, customer.cpfCnpj);
    const { data } = await this.post("/portal/public/contracts", body, { once }).catch((failure: unknown) => ({
      data: doneBefore<Raw>(failure),
    }));
    return (data as Raw | undefined)?.contract ?? null;
  }

  /** Idempotent: a retry after a lost answer makes no second contract. */
  confirmPublicContract = async (token: string) => (await this.call(calls.confirmPublicContract, { token })).contract!;

  async listCards() {
    const { cards = [], backgroundUrl } = await this.call(calls.listCards, {});
    return { cards: cards.map(normalizeContrato), backgroundUrl: normalizeAddress(backgroundUrl) };
  }

  async uploadContractPhoto(id: string, file: string, fileName: string): Promise<void> {
    await this.call(
      calls.uploadContractPhoto,
      { id, file, fileName },
      { once: this.once.of("photo", id, fileName, String(file.length)) },
    );
  }

  async renewContract(id: string): Promise<void> {
    await this.call(calls.renewContract, { id }, { once: this.once.of("renew", id) });
  }

  listAgreements = () => this.call(calls.listAgreements, {});
  listPublicAgreements = (orgId: string) => this.call(calls.listPublicAgreements, { orgId });

  async createAuthorization(wish: CreateAuthorizationRequestJson) {
    const { authorization } = await this.call(calls.createAuthorization, wish, {
      once: this.once.of("authorization", JSON.stringify(wish)),
    });
    return normalizePedido(authorization!);
  }

  async createPublicAuthorization(
    orgId: string,
    authorization: CreateAuthorizationRequestJson,
    { captchaToken, ...customer }: PublicForm,
  ) {
    const request = { orgId, authorization, customer: publicCustomer(customer), captchaToken };
    const once = this.once.of("authorization", JSON.stringify([authorization, customer]));
    const answer = await this.call(calls.createPublicAuthorization, request, { once }).catch(
      doneBefore<CreatePublicAuthorizationResponseJson>,
    );
    return normalizePedido(answer.authorization!);
  }

  /** Idempotent: a retry after a lost answer makes no second request. */
  confirmPublicAuthorization = async (token: string) =>
    normalizePedido((await this.call(calls.confirmPublicAuthorization, { token })).authorization!);

  // --- Appointments

  /** `replacesId`: the customer's appointment that is to be moved. */
  listSlots = (resourceId: string, day: string, publicOrgId = "", replacesId = "") =>
    publicOrgId
      ? this.call(calls.listPublicSlots, { orgId: publicOrgId, resourceId, day })
      : this.call(calls.listSlots, { resourceId, day, replacesId });
  listAppointments = () => this.call(calls.listAppointments, {});
  async cancelAppointment(id: string): Promise<void> {
    await this.call(calls.cancelAppointment, { id });
    // The same time is asked for anew then, also if the answer about the first request was lost.
    for (const work of ["appointment", "authorization"]) this.once.forget(work);
  }
  createAppointment = async (wish: CreateAppointmentRequestJson) =>
    (await this.call(calls.createAppointment, wish, { once: this.once.of("appointment", JSON.stringify(wish)) }))
      .appointment!;
  getMyAgenda = () => this.call(calls.getMyAgenda, {});
  /** With `keepsBooked`, hours may be closed although somebody is booked in them. */
  updateMyAgenda = (days: PortalWorkdayJson[], keepsBooked = false) =>
    this.call(calls.updateMyAgenda, { days, keepsBooked });

  // --- Service orders and their daily reports

  createServiceOrder = async (wish: { descricao: string; objeto: string }) =>
    payable(
      (await this.call(calls.createServiceOrder, wish, { once: this.once.of("service order", JSON.stringify(wish)) }))
        .order!,
    );
  listDailyReports = async (id: string) => (await this.call(calls.listDailyReports, { id })).reports ?? [];
  getDailyReport = async (id: string) => (await this.call(calls.getDailyReport, { id })).report!;

  async createDailyReport(serviceOrderId: string, body: SaveDailyReportRequestJson): Promise<PortalDailyReportJson> {
    try {
      return (
        await this.call(
          calls.createDailyReport,
          { ...body, id: serviceOrderId },
          { once: this.once.of("report", serviceOrderId) },
        )
      ).report!;
    } catch (failure) {
      // An earlier try has created the report: update it with what was typed since.
      return this.updateDailyReport(doneBefore<DailyReportResponseJson>(failure).report!.id!, body);
    }
  }

  updateDailyReport = async (id: string, body: SaveDailyReportRequestJson) =>
    (await this.call(calls.updateDailyReport, { ...body, id })).report!;
  finalizeDailyReport = async (id: string) => (await this.call(calls.finalizeDailyReport, { id })).report!;
  uploadDailyReportPhoto = async (id: string, file: string, fileName: string) =>
    (
      await this.call(
        calls.uploadDailyReportPhoto,
        { id, file, fileName },
        { once: this.once.of("report photo", id, fileName, String(file.length)) },
      )
    ).report!;

  // --- Fleet

  listVehicles = async () => (await this.call(calls.listVehicles, {})).vehicles ?? [];

  async updateVehicle(id: string, { motoristas = [], ...limits }: Raw): Promise<PortalVehicleJson | null> {
    const number = (value: unknown) => Number(value) || 0;
    const request = {
      id,
      limiteLitrosAbastecimento: number(limits.limiteLitrosAbastecimento),
      limiteValorAbastecimento: number(limits.limiteValorAbastecimento),
      limiteLitrosDia: number(limits.limiteLitrosDia),
      limiteLitrosMes: number(limits.limiteLitrosMes),
      motoristas: (motoristas as Raw[]).map(({ nome, cpf }) => ({ nome: nome ?? "", cpf: cpf ?? "" })),
    };
    return (await this.call(calls.updateVehicle, request)).vehicle ?? null;
  }

  async listFuelings({
    veiculoId = "",
    dataInicial = null,
    dataFinal = null,
  }: { veiculoId?: string; dataInicial?: string | null; dataFinal?: string | null } = {}) {
    const { data } = await this.post("/portal/fuelings/list", {
      veiculoId,
      ...(dataInicial && { dataInicial }),
      ...(dataFinal && { dataFinal }),
    });
    const { fuelings, totalLitros = 0, totalValor = 0 } = (data ?? {}) as Raw;
    return {
      items: (Array.isArray(fuelings) ? fuelings : []).map(normalizeAbastecimento),
      totalLitros: Number(totalLitros),
      totalValor: Number(totalValor),
    };
  }

  // --- Conversations

  listConversations = async () => (await this.call(calls.listConversations, {})).conversations ?? [];
  listMessages = (id: string, beforeId = "") => this.call(calls.listMessages, { id, beforeId });
  /** The conversation in which the message stands: a closed one is not written into any more. */
  async sendMessage(id: string, text: string): Promise<string> {
    const options = { once: this.once.of("message", id, text) };
    const answer = id
      ? await this.call(calls.sendMessage, { id, text }, options)
      : await this.call(calls.startConversation, { text }, options);
    return answer.conversationId ?? "";
  }
}

/** What somebody without an account types, with the proof that he is a person. */
export interface PublicForm {
  name: string;
  cpfCnpj: string;
  email: string;
  phone: string;
  captchaToken: string;
}

export const emptyPublicForm = (): PublicForm => ({ name: "", cpfCnpj: "", email: "", phone: "", captchaToken: "" });

const publicCustomer = ({ name, cpfCnpj, email, phone }: Omit<PublicForm, "captchaToken">) => ({
  name: name.trim(),
  cpf_cnpj: onlyCpfCnpj(cpfCnpj),
  email: email.trim(),
  phone: phone.trim(),
});

export const PortalService = new Portal();
