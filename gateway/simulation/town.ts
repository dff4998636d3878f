/**
 * A small company and its customers: who they are, what the shop sells, and how they reach the system. People make the same
 * calls as pages do, in this process and without the network.
 */
import "../core/zone.ts";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { DayOfWeekJson } from "#schema/agenda/common/common_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PortalUserSchema } from "#schema/portal/users_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { newConfig } from "../../src/core/config/model.ts";
import { openCustomerSession, readCustomerSession } from "../core/access/customers.ts";
import { createCompany, memberOf } from "../core/access/companies.ts";
import { collect } from "../core/collect.ts";
import { Context, type Caller } from "../core/context.ts";
import { switchCounterpart } from "../core/counterparts.ts";
import { Refusal } from "../core/errors.ts";
import { newId } from "../core/records.ts";
import { noteCommit } from "../core/once.ts";
import type { JsonObject } from "../core/protoJson.ts";
import { forgetAll, prepareData, workOfMinute } from "../core/starting.ts";
import { Store } from "../core/store.ts";
import { seal } from "../core/vault.ts";
import { defaultPipelines } from "../modules/orders/shared/defaultPipelines.ts";
import { issue, pack } from "../modules/settings/shared/certificateSamples.ts";
import { installCertificate } from "../modules/settings/shared/installedCertificate.ts";
import { Changes, databaseOf } from "./changes.ts";
import { moveStock } from "../modules/stock/shared/moveStock.ts";
import { setClock, stopClock } from "./clock.ts";
import { Paper, type Deal, type Line, type Moved } from "./paper.ts";

export const ORG = "loja";
/** The other shop of its owner. */
export const BRANCH = "filial";
export const COMPANY = "company";

/** A Monday. */
const BEGINNING = "2027-02-01T08:00";
/** Before all weeks that begin with a copy of the company. */
const FOUNDED = "2026-12-01T08:00";

export const CNPJ = "12345678000195";
/** Where goods lie that are for sale, and those that find no room there. */
export const SHELF = "shelf";
export const DEPOT = "depot";
/** The company that sells to this one. Pedro works there. */
export const SUPPLIER = "fabrica";
const SUPPLIER_CNPJ = "87654321000198";

const home = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endCidadeCodigo: "3106200",
  endUf: "MG",
};

/** Who works here for some time. */
export const NINA = "nina@casa.example";
/** Who works here. Sellers earn a share of what they sell, in percent. */
export const staff = {
  Ana: { id: "ana", group: "admin", rate: 0 },
  Bruna: { id: "bruna", group: "till", rate: 2 },
  Lia: { id: "lia", group: "till", rate: 3 },
} as const;
export type Colleague = keyof typeof staff;
export type Seller = "Bruna" | "Lia";

/** Who gets a wage, in cents. */
export const workers = {
  Zeca: { id: "zeca", wage: 6170 },
  Zilda: { id: "zilda", wage: 4820 },
} as const;
export type Worker = keyof typeof workers;

export const customers = {
  Rita: { id: "rita", cpfCnpj: "11444777000161" },
  Joana: { id: "joana", cpfCnpj: "52998224725" },
  Otto: { id: "otto", cpfCnpj: "12345678909" },
} as const;
export type Customer = keyof typeof customers;

/** Whom nobody knows yet. */
export const NEWCOMER = "Vizinho";

/** Who serves by appointment: what an hour costs, and what of it is theirs. In cents. */
export const professionals = {
  Bruno: { id: "bruno", price: 9000, share: 4000 },
  Elaine: { id: "elaine", price: 10000, share: 4500 },
} as const;
export type Professional = keyof typeof professionals;

export interface Product {
  name: string;
  /** Cents for one: what customers pay, and what was paid for the first ones. */
  price: number;
  cost: number;
  unit: string;
  /** Whether a note adds ICMS-ST to its price: 18 % of 140 % of it, less 18 % of it. */
  substituted?: boolean;
}
export const products = {
  pote: { name: "Pote", price: 1001, cost: 450, unit: "UN" },
  pacote: { name: "Pacote", price: 4410, cost: 2000, unit: "UN", substituted: true },
  queijo: { name: "Queijo", price: 3890, cost: 2150, unit: "KG" },
  cesta: { name: "Cesta", price: 9990, cost: 5000, unit: "UN" },
  vestido: { name: "Vestido", price: 22491, cost: 9900, unit: "UN" },
} satisfies Record<string, Product>;
/** What is put into a basket before it lies on the shelf. */
export const basket = { queijo: 1.5, pote: 2 } as const;
export type ProductId = keyof typeof products;
export const productIds = Object.keys(products) as ProductId[];
const STOCK = 1000;

/** The account of the chart for what Ana calls an expense. */
export const ICE = "ice";
/** That for wages, and for what is given in advance of them. */
export const WAGES = "wages";

/** Cost centres. The first one gets what nobody assigns to another. */
export const centres = ["geral", "balcao"] as const;

/** Ways to pay, and where their money arrives. */
export const ways = {
  cash: { nome: "Dinheiro", tipoPagamento: "DINHEIRO" },
  pix: {
    nome: "Pix",
    tipoPagamento: "PIX",
    caixaId: "bank",
    caixaNome: "Banco",
    disponivelCheckout: true,
    integration: { gatewayPix: { chavePix: CNPJ } },
  },
  card: { nome: "Cartão", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, taxaAdm: 3 },
  credit: { nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true },
  monthly: { nome: "Convênio", tipoPagamento: "CREDIARIO", lancarContasReceber: true },
  letter: { nome: "Carta de crédito", tipoPagamento: "CARTA CREDITO" },
  boleto: { nome: "Boleto", tipoPagamento: "BOLETO", disponivelCheckout: true, caixaId: "bank", caixaNome: "Banco" },
} as const;
export type Way = keyof typeof ways;

/** What people of the standard group for the till may do, and what most companies add to it. */
const tillRights = (context: Context) => {
  const { sales, cashier } = Object.fromEntries(
    ["sales", "cashier"].map((id) => [id, context.records(UserGroupSchema).get(id).permissions]),
  );
  const talking = { "atendimento.conversa.consulta": {}, "atendimento.conversa.altera": {} };
  return { ...sales, ...cashier, ...talking };
};

/** An agenda and a benefit agreement, under which its professionals serve. In the portal it is for holders of a card. */
function openClinic(context: Context): void {
  const service = { serviceId: "session", serviceName: "Sessão" };
  const row = { partnershipId: "clinic" };
  context.records(ServicoSchema).create({ nome: "Sessão", valorUnitario: 150 }, "session");
  const club = { showInPortal: true, requireValidCarteirinha: true, contractServiceId: "plan" };
  context.records(PersonSchema).create({ name: "Clínica", status: "PERSON_STATUS_ACTIVE", ...club }, "clinic");
  context.records(PartnershipSchema).create({ name: "Clínica", personId: "clinic", personName: "Clínica" }, "clinic");
  context.records(PartnershipServiceSchema).create({ ...row, ...service, amount: 95 });
  const config = { defaultEventDuration: 60, allowOverlap: true };
  // Open each day, since its appointments of every day leave out those on which it never works.
  const days = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY", "SATURDAY", "SUNDAY"];
  const availability = days.map((day) => ({
    ...{ dayOfWeek: `DAY_OF_WEEK_${day}` as DayOfWeekJson, startTime: "08:00", endTime: "20:00", active: true },
  }));
  context.records(ScheduleSchema).create({ name: "Clínica", active: true, config, availability }, "clinic");
  for (const [name, { id, price, share }] of Object.entries(professionals)) {
    context.records(PersonSchema).create({ name, status: "PERSON_STATUS_ACTIVE", showInPortal: true }, id);
    const prices = [{ ...service, amount: price / 100, commission: share / 100 }];
    context.records(PartnershipProfessionalSchema).create({ ...row, personId: id, personName: name, prices });
    const resource = { name, type: "RESOURCE_TYPE_PROFESSIONAL", personId: id, scheduleId: "clinic" } as const;
    context.records(ResourceSchema).create(resource, id);
  }
}

/** Ana has another shop, with goods of its own as long as she doesn't join both. */
function openBranch(system: Context): void {
  createCompany(system, { id: BRANCH, name: "Filial", cpfCnpj: "12345678000276", ...home });
  const ana = system.users.get("ana");
  system.users.update("ana", { ...ana, orgs: { ...ana.orgs, [BRANCH]: memberOf(BRANCH, "admin") } });
  system.records(ConfigSchema, BRANCH).create({ ...newConfig(), nome: "Filial" }, BRANCH);
}

/** What the supplier needs to issue his notes. */
function openFactory(system: Context): void {
  const company = { name: "Fábrica", cpfCnpj: SUPPLIER_CNPJ, ie: "0623079040081", simples: true, ...home };
  createCompany(system, { id: SUPPLIER, ...company });
  system.orgs.update(SUPPLIER, { ...system.orgs.get(SUPPLIER), ...company });
  const orgs = { [SUPPLIER]: memberOf(SUPPLIER, "admin") };
  const user = { name: "Pedro", email: "pedro@fabrica.example", username: "pedro", defaultOrgId: SUPPLIER, orgs };
  const pedro = new Context(system.store, { user: system.users.create(user, "pedro"), orgId: SUPPLIER });
  installCertificate(pedro, pack([issue({ name: `FABRICA:${SUPPLIER_CNPJ}` })]), "senha-a1");
  const config = newConfig();
  const dfe = { ...config.dfe, regimeTributario: "SIMPLES" };
  pedro.records(ConfigSchema).create({ ...config, nome: "Fábrica", dfe }, SUPPLIER);
}

function furnish(context: Context): void {
  const create = <T>(records: { create: (record: T, id: string) => unknown }, all: Record<string, T>) => {
    for (const [id, record] of Object.entries(all)) records.create(record, id);
  };
  installCertificate(context, pack([issue()]), "senha-a1");
  create(context.records(TributacaoSchema), {
    plain: { nome: "Simples", cfopSaida: "5102", pisCofinsPorRegime: { SIMPLES: { cst: "49" } } },
    substituted: {
      nome: "Substituição",
      cfopSaida: "5401",
      icmsStMargemValorAdicional: 40,
      icmsPorRegime: { SIMPLES: { cst: "202" } },
    },
  });
  create(context.records(CaixaSchema), {
    bank: { nome: "Banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" },
    safe: { nome: "Cofre", tipo: "TIPO_CAIXA_DINHEIRO", tipoMoeda: "BRL" },
    card: { nome: "Cartão da empresa", tipo: "TIPO_CAIXA_CARTAO", tipoMoeda: "BRL" },
  });
  create(
    context.records(PaymentMethodSchema),
    Object.fromEntries(Object.entries(ways).map(([id, way]) => [id, { ...way, disponivelVenda: true }])),
  );
  const address = {
    id: "1",
    zipCode: home.endCep,
    address: home.endEndereco,
    number: home.endNumero,
    neighborhood: home.endBairro,
    city: home.endCidade,
    cityCode: home.endCidadeCodigo,
    state: home.endUf,
  };
  const people = context.records(PersonSchema);
  // Much more than any of them uses.
  const cliente = { limiteCredito: 1_000_000 };
  const accounts = context.records(PortalUserSchema);
  for (const [name, { id, cpfCnpj }] of Object.entries(customers)) {
    // Nobody has asked Otto for his neighbourhood.
    const own = name === "Otto" ? { ...address, neighborhood: "" } : address;
    people.create({ name, cpfCnpj, address: [own], resale: true, cliente }, id);
    accounts.create({ personId: id, name, cpfCnpj, email: `${id}@cliente.example`, status: "active" }, name);
  }
  for (const [name, { id, rate }] of Object.entries(staff))
    people.create(
      { name, usuarioId: id, ...(rate && { tags: [{ value: "salesman" }], vendedor: { comissao: rate } }) },
      id,
    );
  people.create({ name: "João" }, "joao");
  for (const [name, { id }] of Object.entries(workers)) people.create({ name }, id);
  context.records(ServicoSchema).create({ nome: "Plano anual", valorUnitario: 180 }, "plan");
  context.records(ServicoSchema).create({ nome: "Manutenção", valorUnitario: 303.8 }, "care");
  const fuel = { nome: "Gasolina", codigoAnp: "320102001", valorUnitario: 6.1, un: "LT", situacao: "ATIVO" };
  context.records(ProdutoSchema).create(fuel, "fuel");
  create(context.records(EstoqueSchema), { [SHELF]: { nome: "PADRAO" }, [DEPOT]: { nome: "DEPÓSITO" } });
  const tributacao = { tributacaoId: "plain", codigoServicoCodigo: "1401", cnaeCodigo: "3314719" };
  context.records(ServicoSchema).create({ nome: "Hora técnica", un: "UN", valorUnitario: 150, tributacao }, "hour");
  openClinic(context);
  const composicao = Object.entries(basket).map(([itemId, quantidade]) => ({ itemId, quantidade }));
  create(
    context.records(ProdutoSchema),
    Object.fromEntries(
      Object.entries<Product>(products).map(([id, { name, price, unit, substituted }]) => [
        id,
        {
          nome: name,
          un: unit,
          valorUnitario: price / 100,
          ncm: "04069020",
          situacao: "ATIVO",
          quantidadeEstoqueTotal: 0,
          ecommerce: { availableOnline: true },
          media: [{ id: "photo", url: `/${id}.png` }],
          primaryMedia: { id: "photo", url: `/${id}.png` },
          ...(substituted && { tributacaoId: "substituted" }),
          ...(id === "cesta" && {
            composto: true,
            composicaoFixa: true,
            rendimento: 1,
            composicao,
            hasBatchControl: true,
          }),
        },
      ]),
    ),
  );
  const monthly = { ativo: true, fechamento: 3, diaFechamento: 25, formaPagamentoId: "monthly" };
  create(context.records(ConvenioSchema), { joana: { pessoaId: "joana", pessoaNome: "Joana", ...monthly } });
  for (const pipeline of defaultPipelines) context.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
  context.records(PlanoContaSchema).create({ codigo: "2", nome: "Gelo", tipo: "D" }, ICE);
  context.records(PlanoContaSchema).create({ codigo: "3", nome: "Salários", tipo: "D" }, WAGES);
  create(context.records(CentroCustoSchema), Object.fromEntries(centres.map((id) => [id, { nome: `Centro ${id}` }])));
  const config = newConfig();
  const nfceConfig = { csc: seal(context.store, "settings", "SEGREDO"), cscId: "1" };
  const nfseConfig = { ...config.dfe?.nfseConfig, iss: 5, regApTribSn: 1 };
  const configs = context.records(ConfigSchema);
  const made = configs.create(
    {
      ...config,
      nome: "Loja",
      portalSettings: { enabled: true },
      im: "1187420012",
      vendas: {
        ...config.vendas,
        caixaPorUsuario: true,
        geraComissaoProduto: true,
        geraComissaoServico: true,
        centroCustoId: centres[0],
        estornoPagamentoExigeLiberacao: true,
        descontoMaximo: 25,
        consumo: {
          autoApplyServiceFee: true,
          defaultServiceFeePercent: 10,
          sectors: [{ code: "PRINCIPAL", name: "Principal", startNumber: 1, endNumber: 20, active: true }],
        },
      },
      dfe: { ...config.dfe, regimeTributario: "SIMPLES", tributacaoId: "plain", nfceConfig, nfseConfig },
    },
    ORG,
  );
  // The company has decided that its sellers give money back without a release.
  configs.update(ORG, { ...made, vendas: { ...made.vendas, estornoPagamentoExigeLiberacao: false } });
}

let findRoute: typeof import("../core/routes.ts").findRoute;
let model: string | undefined;

/** Makes the company once in each process; every week begins with a copy of it. */
async function makeModel(): Promise<string> {
  await collect("rules");
  ({ findRoute } = await import("../core/routes.ts"));
  const folder = mkdtempSync(join(tmpdir(), "orbiva-town-"));
  const store = new Store(folder, noteCommit);
  const system = new Context(store);
  const company = { name: "Loja", cpfCnpj: CNPJ, ie: "0623079040081", simples: true, ...home };
  createCompany(system, { id: ORG, ...company });
  system.orgs.update(ORG, { ...system.orgs.get(ORG), ...company });
  for (const [name, { id, group }] of Object.entries(staff)) {
    const orgs = { [ORG]: { ...memberOf(ORG, "admin"), groupId: group } };
    system.users.create({ name, email: `${id}@loja.example`, username: id, defaultOrgId: ORG, orgs }, id);
  }
  openBranch(system);
  openFactory(system);
  const context = new Context(store, { user: system.users.get("ana"), orgId: ORG });
  context.records(UserGroupSchema).create({ name: "Loja", permissions: tillRights(context) }, "till");
  furnish(context);
  await prepareData(store);
  moveStock(
    context,
    { origem: "MANUAL", origemId: "first" },
    productIds.map((id) => ({ lineId: id, produtoId: id, quantidade: STOCK, custoUnitario: products[id].cost / 100 })),
  );
  store.close();
  return folder;
}

/** What an area keeps of each town: `const bills = perTown((): Bill[] => []);`, and then `bills(town).push(…)`. */
export function perTown<T>(make: (town: Town) => T): (town: Town) => T {
  const all = new WeakMap<Town, T>();
  return (town) => {
    if (!all.has(town)) all.set(town, make(town));
    return all.get(town)!;
  };
}

/** "branch" is Ana, in her other shop. */
type Visitor = Colleague | Customer | "branch" | "Pedro" | "Nina" | "stranger" | "pump";
const isCustomer = (who: string): who is Customer => who in customers;

export class Town {
  readonly paper = new Paper();
  store: Store;
  /** What happened, a sentence for each step. */
  readonly story: string[] = [];
  /** Sales, in the order in which they were made. */
  readonly sales: Sale[] = [];
  readonly cancelled = new Set<Deal>();
  /** Payments of sales, but for those that were taken back. */
  readonly payments = new Set<Payment>();
  /** At whose till cash for a sale was taken back: if it is entered again, it lies there, for no cash has moved. */
  readonly paidBefore = new Map<Sale, Colleague>();
  /** Sales that were paid, or whose customer got credit. */
  readonly closed = new Set<Sale>();
  /** Sales whose customers have paid what they were asked for. */
  readonly settled = new Set<Sale>();

  /** The notes that were issued for sales, by their ids. */
  readonly notes = new Map<Sale, string>();
  /** What each note has to come to, by its id. */
  readonly noted = new Map<string, { kind: "nfe" | "nfce"; cents: number; at: number }>();
  readonly receipts = new Map<Sale, string>();
  /** What came back of sales, by their lines, and the money that was given for it. Nobody undoes those that are for good. */
  readonly returns = new Map<
    Sale,
    {
      id: string;
      lines: Map<Line, Line>;
      taxes: number;
      money: Moved[];
      /** What of it was paid by a card whose holder has disputed that. */
      disputed?: number;
      /** The slip that he got back. */
      slip?: Slip;
      isOver?: boolean;
      isForGood?: boolean;
    }
  >();
  readonly returnNotes: number[] = [];
  /** Slips that customers have signed for sales on credit. */
  readonly signed: Slip[] = [];
  readonly closings: Closing[] = [];
  /** Whose tills are open: a till opens with the first sale that is paid there, or by hand. */
  readonly openTills = new Set<Colleague>();
  /** How many lines of money the bank had told by its last statement. */
  toldByBank = 0;
  /** Sales for the next monthly invoice. */
  readonly onAccount = new Set<Sale>();
  /** Ids of the monthly invoices whose sums were checked. */
  readonly invoices = new Set<string>();
  /** Boletos that customers have in their hands, and what they ask for. */
  readonly boletos = new Map<Sale, { id: string; asked: number }>();
  readonly cards: Card[] = [];
  readonly series: Series[] = [];
  readonly visits: Visit[] = [];

  private readonly unanswered: (() => void)[] = [];
  /** Whether no answer of the fiscal authority arrives. */
  isSilent = false;

  /** With which the pumps report what they have filled in. */
  pumpToken = "";

  /** Set while every answer gets lost, so that each call is sent a second time. */
  losesAnswers = false;

  constructor(store: Store) {
    this.store = store;
    for (const id of productIds) this.paper.carry("supplier", "shop", id, STOCK, undefined, STOCK * products[id].cost);
  }

  /** Whether a closing has counted the payment. */
  isCounted({ by, lines }: Payment): boolean {
    return this.closings.some((closing) => closing.by === by && closing.lines > lines);
  }

  /** Slips of sales on credit that lie in somebody's till since her last closing; negative: she has given it back. */
  slipsOf(by: Colleague) {
    const last = this.closings.findLast((closing) => closing.by === by);
    return this.signed.slice(last?.signed).filter((slip) => slip.by === by && !this.cancelled.has(slip.sale));
  }

  waitingClosing(by: Colleague): Closing | undefined {
    return this.closings.find((closing) => closing.by === by && !closing.isAccepted);
  }
  /** The one whose cash may still lie in the drawer. */
  lastWaiting(by: Colleague): Closing | undefined {
    return this.closings.findLast((closing) => closing.by === by && !closing.isAccepted);
  }

  /** Cash that was missing at closings which nobody has accepted yet: until then it stands in the books. */
  get missed(): number {
    return this.closings.reduce((sum, { isAccepted, lost }) => sum + (isAccepted ? 0 : lost), 0);
  }

  private callerOf(who: Visitor): Caller {
    const { users } = new Context(this.store);
    if (who === "stranger") return {};
    if (who === "pump") return { token: this.pumpToken };
    if (who === "branch") return { user: users.get("ana"), orgId: BRANCH };
    if (who === "Pedro") return { user: users.get("pedro"), orgId: SUPPLIER };
    if (who === "Nina") return { user: users.first({ match: { email: NINA } }), orgId: ORG };
    if (isCustomer(who)) return readCustomerSession(this.store, openCustomerSession(this.store, ORG, who));
    return { user: users.get(staff[who].id), orgId: ORG };
  }

  /**
   * What the system answers to somebody; a refusal is thrown. A refused call must not change anything, and one that is sent
   * again after its answer was lost is done once.
   */
  async call<T = JsonObject>(who: Visitor, verb: string, path: string, body: object = {}): Promise<T> {
    const caller = this.callerOf(who);
    const isSentAgain =
      this.losesAnswers &&
      verb !== "GET" &&
      !path.endsWith("/list") &&
      !["stranger", "pump"].includes(who) &&
      !isCustomer(who);
    if (isSentAgain) caller.requestId = newId();
    const { route, parameters } = findRoute(verb, path)!;
    const send = async () => {
      const context = new Context(this.store, caller);
      if (!route.public) context.admit(route);
      return (await route.run(structuredClone(body) as JsonObject, parameters, context)) as T;
    };
    const changes = new Changes(this.store);
    try {
      const answer = await send();
      if (who in staff && /^\/pedidos\/.*\/payments$/.test(path)) this.openTills.add(who as Colleague);
      if (isSentAgain) {
        changes.begin();
        const again = await send();
        changes.demandNone(`${verb} ${path} was sent again after its answer was lost`);
        if (!isDeepStrictEqual(answer, again))
          throw new Error(`${verb} ${path} was sent again, and answered otherwise.`);
      }
      return answer;
    } catch (error) {
      // What nobody has answered yet is under way.
      if (error instanceof Refusal && !this.isSilent)
        changes.demandNone(`${verb} ${path} was refused (“${error.message}”)`);
      throw error;
    } finally {
      changes.end();
    }
  }

  /** What a list of the office shows. */
  async list<T>(path: string, match: Record<string, string>): Promise<T[]> {
    const conditions = Object.entries(match).map(([fieldName, value]) => ({ fieldName, operator: "EQUALS", value }));
    const answer = await this.call<Record<string, unknown>>("Ana", "POST", path, {
      filter: { conditions, limit: 1000 },
    });
    return (Object.values(answer).find(Array.isArray) ?? []) as T[];
  }

  /** Whether the call was not refused. */
  async tries(work: Promise<unknown>): Promise<boolean> {
    try {
      await work;
      return true;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      this.tell(`The system refuses: “${error.message}”`);
      return false;
    }
  }

  /** Adds to the last sentence of the story, such as what somebody was asked for. */
  tell(sentence: string): void {
    this.story.push(`   ${sentence}`);
  }

  /** Cash leaves a drawer: first what has come since it was counted, then what waits there to be accepted. */
  payOut(by: Colleague, to: string, cents: number, deal?: Deal, hand = by): void {
    const waiting = this.lastWaiting(by);
    const since = this.paper.lies(`drawer ${by}`) - (waiting?.counted ?? 0);
    if (waiting) waiting.counted -= Math.max(0, cents - since);
    this.paper.pay(`drawer ${by}`, to, cents, hand, deal);
  }

  /** Moves the clock, and does what is due by then. */
  async waitUntil(moment: string | number): Promise<void> {
    setClock(moment);
    await workOfMinute(this.store);
  }
  async wait(minutes: number): Promise<void> {
    await this.waitUntil(Date.now() + minutes * 60_000);
  }

  /** Everybody answers again, and all work that is due gets done. */
  async evening(): Promise<void> {
    this.authorityIs("ok");
    for (let minute = 0; minute < 3; minute++) await this.wait(1);
    for (const follow of this.unanswered.splice(0)) follow();
  }

  /** What follows on paper from the authority's answer: now, or when it arrives. */
  onceAnswered(follow: () => void): void {
    if (this.isSilent) this.unanswered.push(follow);
    else follow();
  }

  authorityIs(mode: "ok" | "silent" | "down" | "refusing"): void {
    this.isSilent = mode === "silent";
    switchCounterpart(this.store, "sefaz", { mode, seconds: 0, ...(mode === "refusing" && { code: "215" }) });
  }

  /** The gateway stops, and starts again. */
  async restart(): Promise<void> {
    const { folder } = this.store;
    this.store.close();
    forgetAll();
    this.store = new Store(folder, noteCommit);
    await prepareData(this.store);
  }

  /** Lets somebody work in a copy of the company, of which nothing stays. */
  async inCopy<T>(work: (copy: Town) => Promise<T>): Promise<T> {
    const { folder } = this.store;
    const other = mkdtempSync(join(tmpdir(), "orbiva-copy-"));
    cpSync(folder, other, { recursive: true, filter: (file) => !basename(file).startsWith("orbiva.") });
    databaseOf(this.store).exec(`VACUUM INTO '${join(other, "orbiva.db")}'`);
    const copy = new Town(new Store(other, noteCommit));
    try {
      return await work(copy);
    } finally {
      copy.store.close();
      rmSync(other, { recursive: true });
    }
  }

  close(): void {
    this.store.close();
    rmSync(this.store.folder, { recursive: true });
    forgetAll();
    stopClock();
  }
}

export interface Sale extends Deal {
  /** When it was entered at the till. */
  soldAt?: number;
  /** Whether João brings the goods on his truck. */
  isDelivered?: boolean;
  /** To which street, if that is not the customer's own, and what it costs, in cents. Such goods never come back. */
  sentTo?: { street: string; freight: number };
  customer: Customer | "stranger";
  seller: Seller | "";
  /** Her share in percent, where it was calculated anew. */
  rate?: number;
  lines: Line[];
  /** What its note had added when it was closed. */
  taxed?: number;
  /** The orders of which it was made. */
  parts?: Sale[];
}

export interface Payment extends Deal {
  sale: Sale;
  way: Way;
  by: Colleague;
  cents: number;
  /** How many lines of money there were on paper by then. */
  lines: number;
}

interface Slip {
  by: Colleague;
  cents: number;
  sale: Deal;
}

/** A till that was counted and closed. */
interface Closing {
  id: string;
  by: Colleague;
  /** How many lines of money, and slips of sales on credit, there were on paper by then. */
  lines: number;
  signed: number;
  /** What was counted, and what of it nobody has used since. */
  found: number;
  counted: number;
  /** What was counted less what had to lie there. */
  difference: number;
  /** Cash that was missing. */
  lost: number;
  /** What others have paid out of this drawer since it was counted last. */
  takenByOthers: number;
  isAccepted: boolean;
}

/** A membership card, and until when it is valid; nothing before it was paid. */
export interface Card extends Deal {
  holder: Customer;
  /** The day on which it was begun. */
  begun: string;
  validUntil?: string;
  /** Cents for this year: a discount counts for one alone. */
  price: number;
  renews?: Card;
  isCancelled?: boolean;
}

/** Somebody who comes each day at the same hour. */
export interface Series {
  id: string;
  customer: Customer;
  /** The first day, with its hour. */
  start: number;
  /** Who serves, and since when. */
  served: { since: number; professional: Professional }[];
  isOver?: boolean;
}

/** The authorization for one day of a series. */
export interface Visit extends Deal {
  series: Series;
  start: number;
  price: number;
  share: number;
  isPaid?: boolean;
  isCancelled?: boolean;
}

export async function openTown(beginning = BEGINNING): Promise<Town> {
  setClock(FOUNDED);
  model ??= await makeModel();
  setClock(beginning);
  const folder = mkdtempSync(join(tmpdir(), "orbiva-week-"));
  cpSync(model, folder, { recursive: true });
  return new Town(new Store(folder, noteCommit));
}
