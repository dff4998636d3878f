/** Fleet agreements: customers buy on account, and one invoice at each closing collects the open titles. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import {
  ConvenioSchema,
  ConvenioService,
  type ConvenioJson,
  type FaturaResponseJson,
} from "#schema/convenio/convenio_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { sum } from "../../../src/core/money/money.ts";
import { fuelLitres } from "../../../src/modules/forecourt/shared/fuel.ts";
import { ultimoFechamento } from "../../../src/modules/titles/shared/agreements.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { showOthers } from "../../core/guards.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { everyDay } from "../../core/starting.ts";
import { daySpan } from "../../core/zone.ts";
import { issueNote } from "../nfe/shared/emission.ts";
import { bearerOf } from "../nfe/shared/bearing.ts";
import { livingNote, noteFromOrders } from "../nfe/shared/fromOrders.ts";
import { isWholeBack, keptOf } from "../nfe/shared/kept.ts";
import { keepNote } from "../nfe/shared/notes.ts";
import { isSold } from "../nfe/shared/services.ts";
import { SALE } from "../orders/shared/saleTitles.ts";
import { partsOf } from "../orders/shared/separate.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { invoiced, kept, openTitles } from "./shared/agreementTitles.ts";
import { gatherTitles, INVOICE } from "./shared/gather.ts";
import { lateCharges, methodOf, titles } from "./shared/titles.ts";

/** The sales of these titles, by title id. */
function salesOf(context: Context, pessoaId: string | undefined, list: readonly ContasJson[]): Map<string, PedidoJson> {
  const byPayment = new Map<string, string>(
    list.flatMap(({ id = "", origem, origemId = "" }) =>
      origem === SALE ? [[origemId.replace(/-\d+$/, ""), id]] : [],
    ),
  );
  const found = new Map<string, PedidoJson>();
  if (!byPayment.size) return found;
  for (const order of context.records(PedidoSchema).iterate({ match: { "pessoa.id": pessoaId } })) {
    for (const { id = "" } of order.pagamentos ?? []) if (byPayment.has(id)) found.set(byPayment.get(id)!, order);
  }
  return found;
}

interface Invoiced {
  answer: FaturaResponseJson;
  /** A note that was created with the invoice and still has to be sent. */
  noteId?: string;
}

/**
 * Sales whose fiscal note is to be issued with the agreement's invoice and does not exist yet, even if they are paid already. A denied note would
 * be denied again: people ask for another one once the customer's registration is in order.
 */
function withoutNote(context: Context, { id }: ConvenioJson, until: Day, { withDenied = false } = {}): PedidoJson[] {
  const sold = context.records(PedidoSchema).list({
    match: { notaDoConvenioId: id, situacao: "FECHADO" },
    conditions: [
      { fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "LTE", value: until },
      // Leave out sales whose note was authorised, so that only a few have to be looked at.
      { fieldName: "nfeSituacao", value: "AUTORIZADA", not: true },
      { fieldName: "nfceSituacao", value: "AUTORIZADA", not: true },
      ...(withDenied ? [] : [{ fieldName: "nfeSituacao", value: "DENEGADA", not: true }]),
    ],
    orderBy: [{ fieldName: "dataHoraFechamento" }],
  });
  return sold.filter(
    (order) =>
      order.produtos?.some((line) => isSold(context, line)) &&
      !livingNote(context, order, "nfe") &&
      !bearerOf(context, order) &&
      !isWholeBack(context, order),
  );
}

/** The note of these sales. It bears the closing day, whose month has their taxes, though it is sent once that day is over. */
function datedNote(context: Context, ids: string[], closing: Day): NfeJson {
  const note = noteFromOrders(context, { ids, tipo: "nfe" });
  if (closing >= today() || note.situacao !== "DIGITADA") return note;
  return keepNote(context, { ...note, dataHoraEmissao: new Date(daySpan(closing)!.end - 999).toISOString() });
}

/** Makes the invoice and the fiscal note of its sales. If the note fails, the invoice is still made. */
function invoiceWithNote(
  context: Context,
  convenio: ConvenioJson,
  closing: Day,
  options?: { withDenied: boolean },
): Invoiced {
  const list = openTitles(context, convenio, closing);
  const ids = withoutNote(context, convenio, closing, options).map(({ id }) => id!);
  const answer = list.length
    ? invoice(context, convenio, list, closing)
    : { contaId: "", titulos: 0, valor: 0, avisos: [] };
  if (!ids.length) return { answer };
  try {
    return { answer, noteId: context.transaction(() => datedNote(context, ids, closing)).id };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return {
      answer: { ...answer, avisos: [...(answer.avisos ?? []), `A NF-e da fatura não foi gerada: ${error.message}`] },
    };
  }
}

/** Sends the note. A refusal is reported, and the note keeps its number until somebody corrects it. */
async function sendNote(context: Context, { answer, noteId }: Invoiced): Promise<FaturaResponseJson> {
  if (!noteId) return answer;
  const reason = await issueNote(context, noteId).then(
    ({ situacao, rejeicoes }) => situacao === "DENEGADA" && `${rejeicoes?.[0]?.mensagem ?? "Uso denegado"}.`,
    (error: unknown) => {
      if (!(error instanceof Refusal)) throw error;
      return error.message;
    },
  );
  if (!reason) return answer;
  const text = `A NF-e da fatura foi gerada e não foi autorizada: ${reason} Confira em DF-e › NF-e.`;
  return { ...answer, avisos: [...(answer.avisos ?? []), text] };
}

function invoice(
  context: Context,
  convenio: ConvenioJson,
  list: readonly ContasJson[],
  closing: Day,
): FaturaResponseJson {
  const due = addDays(closing, convenio.prazoVencimentoDias ?? 0);
  const made = gatherTitles(context, list, {
    descricao: `Fatura do convênio de ${dayText(closing)}`,
    origem: INVOICE,
    origemId: convenio.id,
    tipoPagamento: "",
    ...lateCharges(methodOf(context, convenio.formaPagamentoId) ?? {}),
    dueDay: due < today() ? today() : due,
  });
  const limit = Number(convenio.limiteValorFatura ?? 0);
  const avisos =
    limit > 0 && Number(made.valor) > limit
      ? [`A fatura passa do limite de ${formataDinheiro(limit)} do convênio.`]
      : [];
  return { contaId: made.id, titulos: list.length, valor: made.valor, avisos };
}

rule(ConvenioService.method.fatura, async ({ id = "" }, context) => {
  const made = context.transaction(() => {
    const convenio = context.records(ConvenioSchema).get(id);
    if (!convenio.ativo) throw invalid("O convênio está inativo. Ative e salve o convênio antes de faturar.");
    if (!convenio.formaPagamentoId)
      throw invalid("Escolha a forma de pagamento do convênio: a fatura reúne as vendas pagas com ela.");
    return invoiceWithNote(context, convenio, today(), { withDenied: true });
  });
  const answer = await sendNote(context, made);
  const isOnlyNote = made.noteId && !answer.contaId && !answer.avisos?.length;
  return isOnlyNote ? { ...answer, avisos: ["As vendas já estavam pagas, e agora têm a NF-e."] } : answer;
});

const unfinished = defineEvent({
  key: "posto.convenio.fatura",
  name: "Fatura de convênio com pendências",
  description: "Falta a NF-e, ou a fatura passa do limite",
  group: "financeiro",
  permission: "posto.convenio.consulta",
});

/** Makes the invoice of an agreement. An error is returned as warning, so that the others are still made. */
async function closed(context: Context, convenio: ConvenioJson, day: Day): Promise<FaturaResponseJson> {
  try {
    return await sendNote(
      context,
      context.transaction(() => invoiceWithNote(context, convenio, day)),
    );
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { avisos: [`A fatura não foi gerada: ${error.message}`] };
  }
}

/** Makes all invoices that are due, also of agreements that have ended since. A second run finds nothing to do. */
export async function closeAgreements(context: Context): Promise<void> {
  for (const convenio of context.records(ConvenioSchema).list()) {
    const closing = ultimoFechamento(convenio);
    if (!closing) continue;
    const day = dayOf(closing.fecha);
    // Wait until the closing day is over, since its sales belong to the invoice.
    if (day >= today()) continue;
    const { avisos = [] } = await closed(context, convenio, day);
    if (avisos.length)
      notify(context, {
        event: unfinished,
        title: `Fatura do convênio de ${convenio.pessoaNome}`,
        body: avisos.join(" "),
        priority: "PRIORITY_HIGH",
        actionUrl: "/nfe",
      });
  }
}
everyDay(closeAgreements);

function demandOnly(context: Context, { id, pessoaId }: ConvenioJson): void {
  const other = context
    .records(ConvenioSchema)
    .list({ match: { pessoaId } })
    .find((one) => one.id !== id);
  if (other) throw invalid(`${other.pessoaNome} já tem um convênio.`, "convenio.pessoaId");
}
beforeRestoring(ConvenioSchema, demandOnly);

// The till may read the agreement of a sale's customer, with its rules for refuelling.
showOthers(ConvenioSchema, {
  permissions: ["posto.convenio.consulta"],
  about: "pessoaId",
  members: [
    "id",
    "pessoaId",
    "pessoaNome",
    "ativo",
    "formaPagamentoId",
    "exigeKm",
    "exigeMotorista",
    "exigeVeiculoCadastrado",
    "mensagemPdv",
    "limiteLitrosAbastecimento",
    "limiteValorAbastecimento",
    "limiteLitrosDia",
    "limiteLitrosMes",
  ],
});

rule(ConvenioService.method.create, ({ convenio = {} }, context, generic) => {
  demandOnly(context, { pessoaId: convenio.pessoaId });
  return generic({ convenio });
});

rule(ConvenioService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const before = context.records(ConvenioSchema).get(request.id || request.convenio?.id || "");
    const answer = generic(request);
    demandOnly(context, answer.convenio ?? {});
    if (answer.convenio?.pessoaId !== before.pessoaId) demandInvoiced(context, before, "trocar o cliente");
    return answer;
  }),
);

/** Refuses to delete or end an agreement with sales that are not invoiced yet. */
function demandInvoiced(context: Context, convenio: ConvenioJson, step: string): void {
  const waiting = sum(openTitles(context, convenio).map(({ valorAberto }) => valorAberto));
  const notes = withoutNote(context, convenio, today()).length;
  const what = waiting ? `${formataDinheiro(waiting)} esperam` : countText(notes, "venda espera", "vendas esperam");
  if (waiting || notes)
    throw invalid(`${what} pela fatura do convênio de ${convenio.pessoaNome}. Use "Faturar agora" antes de ${step}.`);
}

rule(ConvenioService.method.delete, (request, context, generic) => {
  demandInvoiced(context, context.records(ConvenioSchema).get(request.id ?? ""), "excluir");
  return generic(request);
});

rule(ConvenioService.method.extrato, async ({ faturaId = "", convenioId = "", dataInicial, dataFinal }, context) => {
  const found = faturaId ? titles(context).get(faturaId) : undefined;
  if (found && found.origem !== INVOICE) throw invalid("Esta conta não é uma fatura de convênio.", "faturaId");
  // Invoices that were made without an agreement have a statement as well.
  const agreements = context.records(ConvenioSchema);
  const convenio: ConvenioJson = convenioId
    ? agreements.get(convenioId)
    : (agreements.find(found?.origemId ?? "") ?? { pessoaId: found?.pessoaId, pessoaNome: found?.pessoaNome });
  const bounds = [
    ...(dataInicial
      ? [{ fieldName: "createdAt", fieldType: "DATE", operator: "GTE", value: dayOf(dataInicial) } as const]
      : []),
    ...(dataFinal
      ? [{ fieldName: "createdAt", fieldType: "DATE", operator: "LTE", value: dayOf(dataFinal) } as const]
      : []),
  ];
  const match = faturaId
    ? { faturaId }
    : {
        convenioId: convenio.id,
        situacao: ["PENDENTE", "QUITADO"],
      };
  const list = context.records(ContasSchema).list({ match, conditions: bounds, orderBy: [{ fieldName: "createdAt" }] });
  const sales = salesOf(context, convenio.pessoaId, list);
  const titulos = (found ? invoiced(found, list) : kept(list)).map((title) => {
    const sold = sales.get(title.id ?? "");
    const { postoPlaca, postoKm, postoMotoristaNome = "", os, ...sale } = sold ? keptOf(context, sold) : {};
    // Repaired cars stand in their service order, or in those that were joined to it.
    const parts = sold ? partsOf(context, sold).map(({ part }) => part.os?.numeroSerie) : [];
    const repaired = [...new Set([os?.numeroSerie, ...parts])].filter(Boolean);
    return {
      ...title,
      placa: postoPlaca || repaired.join(", "),
      km: Number(postoKm || (repaired.length < 2 && onlyNumber(os?.km))) || "",
      motorista: postoMotoristaNome,
      litros: fuelLitres(sale) || "",
    };
  });
  const text = (bound: string | undefined, word: string) => (bound ? ` ${word} ${dayText(dayOf(bound))}` : "");
  const periodo = found
    ? `Fatura nº ${found.numero}, vence em ${dayText(dayOf(found.vencimento!))}`
    : `Consumo${text(dataInicial, "de")}${text(dataFinal, "até")}`;
  return {
    response: await reportAnswer(context, {
      modulo: "convenio_extrato",
      data: { cliente: convenio.pessoaNome, periodo, titulos },
    }),
  };
});
