/** People, whose names are copied to their open business. What is finished keeps the name that it was made with. */
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { ActivitySchema } from "#schema/crm_activity/crm_activity_pb.js";
import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { RepurchaseSchema } from "#schema/pedido/repurchase_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import { ShipmentSchema } from "#schema/shipment/shipment_pb.js";
import { VisitorSchema } from "#schema/supportcenter/visitor/visitor_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { bearsName } from "../../core/names.ts";

/**
 * Named like the option of `bearsName`, so that the calls below can pass it in shorthand: they
 * follow the name of a person unless they say otherwise.
 */
const of = PersonSchema;
/**
 * Sales and bills take a new name only while they are pending; once settled or cancelled they keep
 * the one they have.
 */
const open = [{ fieldName: "situacao", value: "PENDENTE" }];
/**
 * Makes one negated condition per ended status, so `coming` holds two: not completed and not
 * cancelled. A status not listed here, including one added later, counts as unfinished.
 */
const without = (fieldName: string, ...ended: string[]) => ended.map((value) => ({ fieldName, value, not: true }));
const coming = without("status", "EVENT_STATUS_COMPLETED", "EVENT_STATUS_CANCELLED");

// `at` is the path to the id that points to the person, and `name` the field that holds the copy.
// Where the id is nested, as in `pessoa.id`, `name` is still given without the path.
bearsName({ of, by: ContasSchema, at: "pessoaId", name: "pessoaNome", only: open });
bearsName({ of, by: PedidoSchema, at: "pessoa.id", name: "nome", only: open });
bearsName({ of, by: PedidoSchema, at: "vendedor.id", name: "nome", only: open });
// `[*]` stands for the rows of a list: each product and each service can have its own seller,
// apart from the `vendedor` of the sale above.
for (const rows of ["produtos[*]", "servicos[*]"])
  bearsName({ of, by: PedidoSchema, at: `${rows}.vendedorId`, name: "vendedorNome", only: open });
bearsName({ of, by: PedidoSchema, at: "servicos[*].tecnicoId", name: "tecnicoNome", only: open });
bearsName({ of, by: PedidoSchema, at: "os.responsavelTecnicoId", name: "responsavelTecnicoNome", only: open });
bearsName({ of, by: PedidoSchema, at: "delivery.carrierPersonId", name: "carrierName", only: open });
// A bill can name two people, the one of `pessoaId` and this one, so each pair of id and name
// needs its own call.
bearsName({ of, by: ContasSchema, at: "pessoaReferenciaId", name: "pessoaReferenciaNome", only: open });
// People bear names of other people too: their seller here, their dependents below. Neither has an
// end, so there is no `only`.
bearsName({ of, by: PersonSchema, at: "cliente.vendedorId", name: "vendedorNome" });
bearsName({ of, by: PersonSchema, at: "dependents[*].personId", name: "personName" });
bearsName({ of, by: MessageSchema, at: "dealData.personId", name: "personName" });
bearsName({ of, by: MessageSchema, at: "dealData.responsibleId", name: "responsibleName" });
bearsName({ of, by: ActivitySchema, at: "responsibleId", name: "responsibleName" });
// Appointments end by `status` rather than `situacao`, hence a condition of their own.
bearsName({ of, by: EventSchema, at: "customerId", name: "customerName", only: coming });
// These six share the same pair of fields, `personId` and `personName`. A schema with other field
// names needs its own call, since a wrong path would not find the person.
for (const by of [
  ResourceSchema,
  VisitorSchema,
  PartnershipSchema,
  PartnershipContactSchema,
  PartnershipProfessionalSchema,
  CashbackSchema,
])
  bearsName({ of, by, at: "personId", name: "personName" });
for (const by of [ConvenioSchema, BillingPlanSchema]) bearsName({ of, by, at: "pessoaId", name: "pessoaNome" });
bearsName({ of, by: CustodiaSchema, at: "clienteId", name: "clienteNome" });
bearsName({ of, by: RepurchaseSchema, at: "customerId", name: "customerName" });
// Contracts taken out of a readjustment plan are kept in a second list with the same fields, and
// the names there follow as well.
for (const rows of ["contratos[*]", "excluidos[*]"])
  bearsName({ of, by: ReadjustmentPlanSchema, at: `${rows}.personId`, name: "personName" });
bearsName({ of, by: SegmentSchema, at: "contacts[*].id", name: "name" });
/**
 * The counterpart of `coming` for shipments, whose end stands in `dispatchStatus`. Carrier and
 * driver both keep their names once the shipment is completed or cancelled.
 */
const underWay = without("dispatchStatus", "COMPLETED", "CANCELLED");
bearsName({ of, by: ShipmentSchema, at: "carrierPersonId", name: "carrierName", only: underWay });
bearsName({ of, by: ShipmentSchema, at: "driverPersonId", name: "driverName", only: underWay });
bearsName({ of, by: TabelaPrecoSchema, at: "clientes[*].clienteId", name: "clienteNome" });
bearsName({ of, by: TeamSchema, at: "managerId", name: "managerName" });
bearsName({ of, by: TeamSchema, at: "members[*].personId", name: "personName" });
bearsName({ of, by: GoalSchema, at: "salespeople[*].salespersonId", name: "salespersonName" });
// The only call that follows something other than a person: renaming a team changes its name in
// the goals, so `of` is written out.
bearsName({ of: TeamSchema, by: GoalSchema, at: "teamId", name: "teamName" });
