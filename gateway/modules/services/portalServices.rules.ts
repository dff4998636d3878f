/** Service orders that customers request in the portal, and the daily reports that they write. */
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  PortalService,
  type PortalCrewMemberJson,
  type PortalDailyReportJson,
  type SaveDailyReportRequestJson,
} from "#schema/portal/portal_pb.js";
import { RdoSchema, type RdoEquipeJson, type RdoJson } from "#schema/rdo/rdo_pb.js";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { minutosTrabalhados } from "../../../src/modules/orders/shared/horas.ts";
import { openPortal } from "../../core/access/customers.ts";
import { demandPace } from "../../core/access/attempts.ts";
import { wholeBesideColleagues } from "../../core/colleagues.ts";
import { isPortalAuthor, type Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { addOwnerFiles, filesOf } from "../files/shared/ownerFiles.ts";
import { ownRequest } from "../orders/shared/documents.ts";
import { ownDocument, personId } from "../portal/shared/own.ts";
import { readPicture } from "../portal/shared/pictures.ts";
import { orderView } from "../portal/shared/views.ts";
import { createReport, demandDraft, demandUnsent, finished, reports, settled } from "./reports.ts";

const asked = defineEvent({
  key: "portal.os.pedida",
  name: "Cliente pediu um serviço",
  description: "Um cliente abriu uma ordem de serviço pelo portal",
  group: "portal",
  permission: "vendas.os.consulta",
  hasGroups: true,
});

const closed = () => new Refusal(403, "AREA_CLOSED", "Esta área do portal não está disponível.");

rule(PortalService.method.createServiceOrder, ({ descricao = "", objeto = "" }, context) => {
  if (!openPortal(context.store, context.orgId).allowServiceOrderRequest) throw closed();
  const text = descricao.trim();
  if (!text) throw invalid("Conte o que você precisa.", "descricao");
  if (text.length > 2000)
    throw invalid("O pedido tem até 2.000 letras. Resuma-o, e mande o resto pelo atendimento.", "descricao");
  const person = context.records(PersonSchema).get(personId(context));
  demandPace(`portal services ${person.id}`, 30, {
    minutes: 60,
    text: "São muitos pedidos seguidos. Espere um pouco, ou mande os outros juntos pelo atendimento.",
  });
  const order = ownRequest(context, {
    tipo: "os",
    origem: "portal",
    pessoa: customerOf(person),
    os: { defeitoReclamado: text, modelo: objeto.trim() },
  });
  notify(context, {
    event: asked,
    title: `${person.name} pediu um serviço`,
    body: `${documentLabel(order)}: ${text.slice(0, 200)}`,
    actionUrl: "/ordens-servico",
  });
  return { order: orderView(context, order) };
});

// --- Daily reports

const crewMember = ({
  id,
  pessoaNome,
  funcao,
  entrada,
  saida,
  intervaloMinutos,
  horas50Minutos,
  horas100Minutos,
  noturnoMinutos,
  observacao,
}: RdoEquipeJson): PortalCrewMemberJson => ({
  id,
  nome: pessoaNome,
  funcao,
  entrada,
  saida,
  intervaloMinutos,
  horas50Minutos,
  horas100Minutos,
  noturnoMinutos,
  observacao,
});

/** Whether a customer wrote the report himself; only reports of the company's people are billed. */
const isOfCustomer = ({ fields = {} }: RdoJson): boolean => isPortalAuthor(fields);

const reportView = (context: Context, rdo: RdoJson): PortalDailyReportJson => {
  const {
    id = "",
    codigo,
    dataExecucao,
    situacaoServico,
    servicoRealizado,
    impedimentos,
    equipe = [],
    status,
    pedidoId,
  } = rdo;
  return {
    id,
    codigo,
    dataExecucao,
    situacaoServico,
    servicoRealizado,
    impedimentos,
    serviceOrderId: pedidoId,
    equipe: equipe.map(crewMember),
    finalizado: Boolean(status) && status !== "RDO_STATUS_RASCUNHO",
    totalMinutos: equipe.reduce((sum, row) => sum + minutosTrabalhados(row), 0),
    fotos: filesOf(context, id).map((file) => ({ id: file.id, url: file.link, name: file.fileName || file.name })),
    daEmpresa: !isOfCustomer(rdo),
    updatedAt: rdo.fields?.updatedAt,
  };
};

/** Check the owner first: reports of others are treated as missing. */
function ownOrder(context: Context, id: string | undefined) {
  const order = ownDocument(context, id, "os");
  if (!openPortal(context.store, context.orgId).allowDailyReport) throw closed();
  return order;
}

function ownReport(context: Context, id: string | undefined): RdoJson {
  const rdo = id ? reports(context).find(id) : undefined;
  if (!rdo) throw notFound("Relatório não encontrado.");
  ownOrder(context, rdo.pedidoId);
  return rdo;
}

function demandOwnDraft(context: Context, rdo: RdoJson): void {
  if (!isOfCustomer(rdo))
    throw new Refusal(403, "OF_COMPANY", `O relatório ${rdo.codigo} é da equipe da empresa, e só ela pode alterá-lo.`);
  demandDraft(rdo);
  demandUnsent(context, rdo);
}

function written(
  { dataExecucao, situacaoServico, servicoRealizado, impedimentos, equipe = [] }: SaveDailyReportRequestJson,
  before: readonly RdoEquipeJson[] = [],
): RdoJson {
  const known = new Map(before.map((row) => [row.id, row]));
  return {
    dataExecucao,
    situacaoServico,
    servicoRealizado,
    impedimentos,
    // Keep the worker's link to the register, which the page does not know.
    equipe: equipe.map(({ id, nome, ...row }) => {
      const stored = known.get(id);
      return {
        ...row,
        id,
        pessoaNome: nome,
        pessoaId: stored?.pessoaNome === nome ? stored?.pessoaId : undefined,
      };
    }),
  };
}

rule(PortalService.method.listDailyReports, ({ id }, context) => {
  const order = ownOrder(context, id);
  const list = reports(context).list({
    match: { pedidoId: order.id },
    orderBy: [
      { fieldName: "dataExecucao", direction: "DESC" },
      { fieldName: "sequencia", direction: "DESC" },
    ],
    limit: 200,
  });
  return { reports: list.map((rdo) => reportView(context, rdo)) };
});

rule(PortalService.method.getDailyReport, ({ id }, context) => ({
  report: reportView(context, ownReport(context, id)),
}));
rule(PortalService.method.createDailyReport, ({ id, ...given }, context) => ({
  report: reportView(context, createReport(context, ownOrder(context, id), written(given))),
}));

rule(PortalService.method.updateDailyReport, ({ id, ...given }, context) =>
  context.transaction(() => {
    const stored = ownReport(context, id);
    demandOwnDraft(context, stored);
    if (!given.dataExecucao) throw invalid("Informe a data do serviço.", "dataExecucao");
    const fields = { ...stored.fields, updatedAt: given.updatedAt ?? stored.fields?.updatedAt };
    const sent = settled({ ...stored, ...written(given, stored.equipe), fields });
    // The foreman writes on his phone while the office writes on its computer.
    const joined = wholeBesideColleagues(context, RdoSchema, sent as JsonObject) as RdoJson;
    return { report: reportView(context, reports(context).update(id!, joined)) };
  }),
);

rule(PortalService.method.finalizeDailyReport, ({ id }, context) =>
  context.transaction(() => {
    const stored = ownReport(context, id);
    // Finished already: a double click, or a retry after a lost answer.
    if (stored.status === "RDO_STATUS_FINALIZADO") return { report: reportView(context, stored) };
    demandOwnDraft(context, stored);
    if (!stored.equipe?.length) throw invalid("Adicione quem trabalhou no dia antes de finalizar.", "equipe");
    return { report: reportView(context, reports(context).update(id!, finished(context, stored))) };
  }),
);

const MOST_PHOTOS = 60;

rule(PortalService.method.uploadDailyReportPhoto, ({ id = "", file, fileName }, context) => {
  const stored = ownReport(context, id);
  demandOwnDraft(context, stored);
  if (filesOf(context, id).length >= MOST_PHOTOS) throw invalid(`Um relatório tem até ${MOST_PHOTOS} fotos.`, "file");
  addOwnerFiles(context, { resource: "rdo", id, pathTable: "rdo" }, [readPicture(file, fileName)]);
  return { report: reportView(context, stored) };
});
