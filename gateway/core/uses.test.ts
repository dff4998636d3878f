/*
 * Tests that a record in use can't be deleted, and that no reference has been forgotten. The first
 * test runs a table against one shared company: it creates a record and a follower that refers to
 * it, expects the deletion to be refused, removes the follower and deletes again. The second reads
 * no records: it walks the fields of the message descriptors and compares each path that looks
 * like a reference with `uses`, `copies` and the exceptions in `outlive`.
 */
import "./zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { DescMessage } from "@bufbuild/protobuf";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { BombaSchema } from "#schema/bomba/bomba_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { ServicoSchema as ServiceCodeSchema } from "#schema/nfseservico/nfseservico_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ShipmentConfigSchema } from "#schema/shipment/shipment_pb.js";
import { CrmConfigSchema } from "#schema/supportcenter/crm/crm_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import { read_only } from "#schema/api/options_pb.js";
import type { Context } from "./context.ts";
import { copies } from "./names.ts";
import { optionOf } from "./options.ts";
import type { JsonObject } from "./protoJson.ts";
import { actionOf, registers, routeOf } from "./schema.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./testCompanies.ts";
import { uses } from "./uses.ts";

let shop: TestCompanies;
let ana: Context;
// The company is made once for all rows, so each row ends with both its follower and its record
// deleted.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * Takes the delete method of the service that keeps this record type and calls its route as `ana`.
 * A refusal comes back as text, like the `done` of a success. A type without a register or delete
 * method fails here with a TypeError.
 */
function remove(record: DescMessage, id: string): Promise<string> {
  const [service] = [...registers].find(([, register]) => register.record === record)!;
  const { verb, path } = routeOf(service.methods.find((method) => actionOf(method, record) === "delete")!);
  return outcome(shop.call(ana, verb, path.replace("{id}", id), { id }));
}

/**
 * Raised before use: the first id is eighteen zeros and 990101. Its last six digits serve as
 * `codigoNacional`, which thus differs between rows.
 */
let place = 990100;
/**
 * A use may count only some followers (`only`), such as open documents, so the transaction in the
 * table is pending.
 */
const PENDING = { status: "TRANSACTION_STATUS_PENDING" };

// Each row holds the type to delete, the type of its follower, and a function that builds the
// follower from the record's id. Three rows ignore that id: a nozzle names its tank or pump by the
// number `"77"`, and an order names the stage `wash`. These values must match `numero` and
// `etapas` in `members`.
it.each<[DescMessage, DescMessage, (id: string) => JsonObject]>([
  [CategoriaSchema, ProdutoSchema, (categoriaId) => ({ nome: "Café", categoriaId })],
  [ImpressoraSchema, ProdutoSchema, (impressoraId) => ({ nome: "Pizza", impressoraId })],
  [ProdutoSchema, ProdutoSchema, (itemId) => ({ nome: "Cesta", composto: true, composicao: [{ itemId }] })],
  [GrupoPessoaSchema, TabelaPrecoSchema, (grupoId) => ({ nome: "Atacado", grupos: [{ grupoId }] })],
  [CaixaSchema, PaymentMethodSchema, (caixaId) => ({ nome: "Pix", tipoPagamento: "PIX", caixaId })],
  [
    PaymentMethodSchema,
    ConvenioSchema,
    (formaPagamentoId) => ({ pessoaId: "rita", pessoaNome: "Frota Azul", formaPagamentoId }),
  ],
  [PersonSchema, PersonSchema, (vendedorId) => ({ name: "Padaria", cliente: { vendedorId } })],
  [PersonSchema, PaymentMethodSchema, (adquirenteId) => ({ nome: "Débito", adquirenteId })],
  [FabricanteSchema, TabelaPrecoSchema, (fabricanteId) => ({ nome: "Atacado", itens: [{ fabricanteId }] })],
  [TabelaPrecoSchema, DescontoSchema, (id) => ({ nome: "Atacado", tabelasPreco: [id] })],
  [TanqueSchema, BicoSchema, () => ({ numero: 3, numTanque: "77" })],
  [BombaSchema, BicoSchema, () => ({ numero: 3, numBomba: "77" })],
  [AcompanhamentoSchema, PedidoSchema, () => ({ tipo: "ped", situacao: "PENDENTE", acompanhamento: { id: "wash" } })],
  [ServiceCodeSchema, ServicoSchema, (codigoServicoId) => ({ nome: "Poda", tributacao: { codigoServicoId } })],
  [PaymentMethodSchema, TransactionSchema, (paymentMethodId) => ({ ...PENDING, number: 5, paymentMethodId })],
  [
    PaymentMethodSchema,
    PedidoSchema,
    (paymentMethodId) => ({
      tipo: "ped",
      situacao: "PENDENTE",
      transactionsOnline: { paymentMethods: [{ paymentMethodId }] },
    }),
  ],
  [ServicoSchema, PedidoSchema, (servicoId) => ({ tipo: "os", situacao: "PENDENTE", servicos: [{ servicoId }] })],
  [TeamSchema, GoalSchema, (teamId) => ({ name: "Janeiro", teamId })],
])("a user can't delete what others live on: %o", async (record, follower, follows) => {
  const id = String((place += 1)).padStart(24, "0");
  // One set of fields serves all record types, hence `as never` below. The tank's `numero` is the
  // number 77, yet the nozzle holds `"77"`; `demandUnused` turns the values from `named` into text
  // before it searches.
  const members = {
    nome: "Usado",
    name: "Usado",
    numero: record === BombaSchema ? "77" : 77,
    etapas: [{ id: "wash" }],
    codigo: "9901",
    porta: 9100,
    codigoNacional: id.slice(-6),
  };
  ana.records(record).create(members as never, id);
  const user = ana.records(follower).create(follows(id) as never) as { id?: string };
  // The colon directly after `uso` matters: for another company of the group, `demandUnused`
  // writes `está em uso em` and its name first. So this matches only a refusal on account of the
  // user's own company.
  expect(await remove(record, id)).toMatch(/está em uso: .+ antes de excluir/);
  // Nothing but the follower changes between the two attempts, so it alone can have caused the
  // refusal.
  ana.records(follower).remove(user.id!);
  // Array elements are evaluated from left to right, so `find` runs after the deletion has
  // finished.
  expect([await remove(record, id), ana.records(record).find(id)]).toEqual(["done", undefined]);
});

/** What was done keeps the ids of its day; nobody works with them any more. */
const documents =
  /^(pedido|nfe|nfse|cte|mdfe|gnre|dfe|boleto|billing|rdo|lmc|esign|custodia|devolucao|shipment|inventario|checkout|recibo|legaldocs|comando|favorite|review|reservation|medicao|abastecimento|movimento\w+|correcao\w+|venda\w+|stockmovement|apps\.\w+(\.\w+)?|crm_(activity|timeline)|sngpc|filemanager|socialpost|productionorder|supportcenter\.(visitor|case)|marketing\.campaign|agenda\.event|ai\.chat)\./;

/** References that may outlive what they name, with the reason. */
const outlive: Readonly<Record<string, readonly string[]>> = {
  "ids of other systems": [
    "config.Config dfe.nfceConfig.cscId",
    "config.Config portalSettings.googleAnalyticsId",
    "PaymentMethod.PaymentMethod antifraudPolicy.criteria.requireDeviceId",
    "ecommerce.Ecommerce googleAnalyticsId",
    "ecommerce.Ecommerce facebookPixelId",
    "produto.Vehicle hqRentalId",
    "produto.Produto vehicle.hqRentalId",
    "integrations.Integration clientId",
    "integrations.Integration secretId",
    "integrations.Integration providerInfo.configWhatsapp.phoneNumberId",
    "integrations.Integration providerInfo.configWhatsapp.businessAccountId",
    "marketplace.Listing categoryId",
    "marketplace.Listing listingTypeId",
    "agenda.schedule.Schedule googleCalendar.calendarId",
    "marketing.ads.AdsCampaign accountId",
    "supportcenter.crm.CrmConfig departmentPipelines[*].pipelineId",
    "supportcenter.crm.CrmConfig operatorUsers[*].crmUserId",
  ],
  "the register's own rule refuses the deletion": [
    "config.Config vendas.planoContaEntradaId",
    "config.Config vendas.planoContaSaidaId",
    "config.Config vendas.centroCustoId",
    "config.Config vendas.comissaoPlanoContaId",
    "config.Config vendas.planoContaPerdaCombustivelId",
    "config.Config dfe.tributacaoId",
    "acompanhamento.Acompanhamento etapas[*].regras[*].actions[*].stageId",
    "contas.Contas planoContaId",
    "contas.Contas centroCustoId",
    "planocontas.PlanoConta parentId",
    "crm_automation.PipelineAutomation rules[*].stageId",
    "crm_leadwebhook.LeadWebhook pipelineId",
    "person.Person grupoId",
    "batch.Batch stockId",
    "serial.Serial stockId",
    "supportcenter.channel.SupportChannel departmentId",
  ],
  "an empty restriction would hold for everything": [
    "desconto.Desconto itens[*].itemId",
    "ecommerce.Ecommerce catalogFilter.categoryIds",
    "ecommerce.Ecommerce catalogFilter.brandIds",
    "ecommerce.Ecommerce catalogFilter.productIds",
    "ecommerce.Ecommerce catalogFilter.serviceIds",
    "productioncost.ProductionCost categoryIds",
    "readjustmentplan.ReadjustmentPlan contratos[*].personId",
    "readjustmentplan.ReadjustmentPlan excluidos[*].personId",
    "readjustmentplan.ReadjustmentPlan percentuaisItens[*].itemId",
    "tabelapreco.TabelaPreco clientes[*].clienteId",
    "tabelapreco.TabelaPreco itens[*].produtoId",
    "veiculo.Veiculo produtosPermitidos[*].produtoId",
    "marketing.segment.Segment contactIds",
    "supportcenter.automation.Automation widgetConfigId",
    "supportcenter.automation.Automation channelIds",
    "supportcenter.automation.Automation departmentIds",
  ],
  "what was done counts for them still": [
    "batch.Batch productId",
    "batch.Batch supplierId",
    "billingplan.BillingPlan pessoaId",
    "cartacredito.CartaCredito formaPagamentoId",
    "contas.Contas pessoaReferenciaId",
    "contas.Contas taxas[*].pessoaId",
    "partnershipcontact.PartnershipContact personId",
    "partnershipprofessional.PartnershipProfessional partnershipId",
    "partnershipprofessional.PartnershipProfessional personId",
    "partnershipservice.PartnershipService partnershipId",
    "partnershipservice.PartnershipService serviceId",
    "person.Person dependents[*].personId",
    "salestarget.Goal salespeople[*].salespersonId",
    "sales.team.Team managerId",
    "sales.team.Team members[*].personId",
    "serial.Serial productId",
    "veiculo.Veiculo pessoaId",
  ],
  "users are put out, and seldom deleted": [
    "produto.Vehicle userId",
    "produto.Produto vehicle.userId",
    "person.Person userId",
    "person.Person contacts[*].emailVouch.userId",
    "person.Person contacts[*].phoneVouch.userId",
    "person.Person usuarioId",
    "supportcenter.automation.Automation senderOperatorId",
    "supportcenter.channel.SupportChannel operatorIds",
    "supportcenter.channel.SupportChannel deviceReplyUserId",
    "supportcenter.department.Department operatorIds",
    "supportcenter.operator.Operator userId",
    "supportcenter.crm.CrmConfig operatorUsers[*].userId",
  ],
  "files go with their record": [
    "produto.Produto primaryMedia.fileId",
    "produto.Produto ecommerce.primaryMedia.fileId",
    "servico.Servico ecommerce.primaryMedia.fileId",
  ],
  "it may come back; until then the form shows an empty field": [
    "domain.Domain integrationId",
    "ecommerce.Ecommerce domainId",
    "impressora.Impressora setorId",
    "marketplace.Listing integrationId",
    "person.Person contractServiceId",
    "servico.Servico especialidadeId",
    "ai.agent.Agent sourceAgentId",
    "ai.agent.lesson.AgentLesson agentId",
    "marketing.creative.Creative folderId",
    "marketing.segment.Segment folderId",
    "supportcenter.automation.Automation agentId",
    "supportcenter.channel.SupportChannel integrationId",
    "supportcenter.channel.SupportChannel widgetConfigId",
    "supportcenter.channel.SupportChannel autoReply.autoReplyId",
    "supportcenter.channel.SupportChannel botPolicy.agentId",
    "supportcenter.operator.Operator departmentIds",
    "supportcenter.crm.CrmConfig integrationId",
    "supportcenter.crm.CrmConfig departmentPipelines[*].departmentId",
  ],
};

// Gathers undecided references in `open`, then compares them with `outlive` in both directions.
// `uses` starts empty and is filled by calls of `livesOn`, so these must have run before;
// otherwise protected references would seem open.
it("protects or empties each reference, or says why it may stay", () => {
  const open: string[] = [];
  // `root` stays the same on the way down, because `uses` and `copies` name a reference by its
  // record and the full path from there; only `desc` and `path` change.
  const look = (root: DescMessage, desc: DescMessage, path: string[]) => {
    for (const field of desc.fields) {
      // This passes over everything below such a field too: an id inside a read-only message is
      // not looked at.
      if (optionOf(field, read_only) || field.message?.typeName.startsWith("google.")) continue;
      // Must be spelled as `at` is in a use, since the two are compared as text. Lists of messages
      // add `[*]`, as in `itens[*].itemId`; a list of plain ids adds nothing, as in
      // `catalogFilter.brandIds`.
      const at = [...path, field.jsonName].join(".");
      if (field.message) {
        // The limit keeps a message type that contains itself from being walked without end. A
        // message is entered below at most three others, so the longest path checked has five
        // names; `etapas[*].regras[*].actions[*].stageId` has four.
        if (field.message.typeName !== "metadata.RecordFields" && path.length < 4 && field.fieldKind !== "map")
          look(root, field.message, [...path, field.jsonName + (field.fieldKind === "list" ? "[*]" : "")]);
      } else if (/Ids?$/.test(field.jsonName)) {
        // Only names that end in `Id` or `Ids` get here. A plain `id` or a number such as
        // `numTanque` does not, so in these tests such references are covered by the table alone.
        const isKnown = uses.some((use) => use.by === root && use.at === at);
        // A copy without `empties` is not enough: the reference then remains open.
        const isEmptied = copies.some((copy) => copy.by === root && copy.at === at && copy.empties);
        if (!isKnown && !isEmptied) open.push(`${root.typeName} ${at}`);
      }
    }
  };
  const records = new Set([...registers.values()].filter(({ shared }) => !shared).map(({ record }) => record));
  // The pattern is tested on the type name of the root only, so a message nested in another record
  // is walked whatever its own name.
  for (const record of [...records, ConfigSchema, ShipmentConfigSchema, CrmConfigSchema])
    if (!documents.test(record.typeName)) look(record, record, []);
  const known = Object.values(outlive).flat();
  // Whatever is listed on failure still needs a decision: a `livesOn`, a copy that empties it, or
  // an entry in `outlive` under its reason.
  expect(open.filter((one) => !known.includes(one))).toEqual([]);
  // The other way round, an exception must go once its field is protected, renamed or removed.
  // This also finds misspelt entries, which match no path.
  expect(known.filter((one) => !open.includes(one))).toEqual([]);
});
