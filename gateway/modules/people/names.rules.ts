/** People, whose names are copied to their open business. What is finished keeps the name that it was made with. */
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { bearsName } from "../../core/names.ts";

const of = PersonSchema;
const open = [{ fieldName: "situacao", value: "PENDENTE" }];
const coming = ["EVENT_STATUS_COMPLETED", "EVENT_STATUS_CANCELLED"].map((value) => ({
  fieldName: "status",
  value,
  not: true,
}));

bearsName({ of, by: ContasSchema, at: "pessoaId", name: "pessoaNome", only: open });
bearsName({ of, by: PedidoSchema, at: "pessoa.id", name: "nome", only: open });
bearsName({ of, by: PedidoSchema, at: "vendedor.id", name: "nome", only: open });
bearsName({ of, by: MessageSchema, at: "dealData.personId", name: "personName" });
bearsName({ of, by: EventSchema, at: "customerId", name: "customerName", only: coming });
for (const by of [PartnershipSchema, PartnershipContactSchema, PartnershipProfessionalSchema, CashbackSchema])
  bearsName({ of, by, at: "personId", name: "personName" });
for (const by of [ConvenioSchema, BillingPlanSchema]) bearsName({ of, by, at: "pessoaId", name: "pessoaNome" });
bearsName({ of, by: TabelaPrecoSchema, at: "clientes[*].clienteId", name: "clienteNome" });
bearsName({ of, by: TeamSchema, at: "managerId", name: "managerName" });
bearsName({ of, by: TeamSchema, at: "members[*].personId", name: "personName" });
bearsName({ of, by: GoalSchema, at: "salespeople[*].salespersonId", name: "salespersonName" });
bearsName({ of: TeamSchema, by: GoalSchema, at: "teamId", name: "teamName" });
