/** Sends fleet customers a statement of what they bought: after each sale, or after each week or month. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema, type ConvenioJson } from "#schema/convenio/convenio_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { sum } from "../../../src/core/money/money.ts";
import { billedAddress } from "../../../src/modules/people/shared/billedAddress.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { escapeHtml } from "../../core/pages.ts";
import { everyMorning, lastMorning } from "../../core/starting.ts";
import { templateFor } from "../messages/shared/chosenTemplate.ts";
import { automaticWhatsApp, hasAccount, send } from "../messages/shared/sending.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { kept } from "./shared/agreementTitles.ts";
import { titles } from "./shared/titles.ts";

/**
 * Key under which `tell` looks up the words for each channel. The notice to staff about a failed
 * statement has a key of its own, below.
 */
const EVENT = "financeiro.convenio.consumo";

/**
 * Values of `envioConsumo`. With 1 the sale itself starts the statement, with 2 the morning run
 * does. An agreement with another value gets nothing from either path.
 */
const EACH_SALE = 1;
const BY_PERIOD = 2;

const unsent = defineEvent({
  key: "financeiro.convenio.sem_consumo",
  name: "Consumo de convênio não enviado",
  description: "Um cliente não recebeu a lista do que comprou, porque a mensagem foi recusada",
  group: "financeiro",
  permission: "posto.convenio.consulta",
});

/** The addresses to which the agreement sends statements. WhatsApp needs a connected account. */
function addressesOf(
  context: Context,
  { pessoaId = "", envioConsumoEmail, envioConsumoWhatsapp }: ConvenioJson,
): { channel: ChannelJson; to: string }[] {
  // An unknown customer counts as one without contacts, so the result is an empty list and not an
  // error.
  const contacts = context.records(PersonSchema).find(pessoaId)?.contacts ?? [];
  const email = envioConsumoEmail && billedAddress(contacts, "email");
  const channel = automaticWhatsApp(context);
  // Without a connected account the phone is dropped here, and the e-mail still goes.
  const phone = envioConsumoWhatsapp && hasAccount(context, channel) && billedAddress(contacts, "phone");
  return [
    ...(email ? [{ channel: "CHANNEL_EMAIL", to: email } as const] : []),
    ...(phone ? [{ channel, to: phone }] : []),
  ];
}

/** Nobody else misses what goes by itself. */
function report(context: Context, { id, pessoaNome }: ConvenioJson, failure: unknown): void {
  // Only a `Refusal` has a message meant for staff. Other failures go to the log and raise no
  // notice.
  if (!(failure instanceof Refusal)) return console.error("The consumption of an agreement was not sent:", failure);
  const title = `O consumo de ${pessoaNome || "um cliente"} não saiu`;
  notify(context, { event: unsent, title, body: failure.message, actionUrl: "/convenios-frota", tag: id });
}

/** Sends a statement; returns false if there is no address. `done` runs in the same transaction as the messages. */
async function tell(
  context: Context,
  agreement: ConvenioJson,
  list: readonly ContasJson[],
  period: string,
  done = () => {},
): Promise<boolean> {
  // An empty list asks for no addresses and ends in false before `done` runs, so a period without
  // purchases is not recorded as sent.
  const addresses = list.length ? addressesOf(context, agreement) : [];
  if (!addresses.length) return false;
  const org = context.orgs.find(context.orgId);
  const values = {
    "cliente.nome": agreement.pessoaNome ?? "",
    "empresa.nome": companyName(org),
    "empresa.telefone": org?.telefone ?? "",
    "consumo.periodo": period,
    "consumo.valor": formataDinheiro(sum(list.map(({ valor }) => valor))),
    "consumo.lista": list
      .map(
        ({ createdAt, descricao, valor }) => `${dayText(dayOf(createdAt!))} · ${descricao} · ${formataDinheiro(valor)}`,
      )
      .join("\n"),
  };
  const messages: MessageJson[] = [];
  // A failure is reported for its channel alone and gives undefined. The loop then skips that
  // channel, and the other one can still carry the statement.
  const wordsFor = async (channel: ChannelJson) => {
    try {
      return await templateFor(context, { eventType: EVENT, channel });
    } catch (failure) {
      return report(context, agreement, failure);
    }
  };
  for (const { channel, to } of addresses) {
    const words = await wordsFor(channel);
    if (!words) continue;
    const { subject = "", content = "", integrationId } = words;
    // Only the body of an e-mail is HTML: names and descriptions are escaped first, then line
    // breaks become tags, since the other order would escape the tags too. The subject and
    // WhatsApp texts are filled in as they are.
    const write = channel === "CHANNEL_EMAIL" ? (text: string) => escapeHtml(text).replaceAll("\n", "<br>") : undefined;
    messages.push({
      channel,
      type: "MESSAGE_TYPE_NOTICE",
      participantIds: [to],
      integrationId,
      documentId: agreement.id,
      title: fillVariables(subject, values),
      content: fillVariables(content, values, write),
    });
  }
  // With no words for any channel nothing was sent, so `done` must not run.
  if (!messages.length) return false;
  // The templates are awaited before this point because the transaction's callback is synchronous.
  // If `send` throws, what `done` wrote is undone with it, and the period stays due.
  context.transaction(() => {
    done();
    send(context, messages);
  });
  return true;
}

/**
 * Goes by the day a title was created, not by its due date. Both ends count, and titles in other
 * states than these two are left out.
 */
const sales = (context: Context, { id }: ConvenioJson, first: Day, last: Day): ContasJson[] =>
  titles(context).list({
    match: { convenioId: id, situacao: ["PENDENTE", "QUITADO"] },
    conditions: [
      { fieldName: "createdAt", fieldType: "DATE", operator: "GTE", value: first },
      { fieldName: "createdAt", fieldType: "DATE", operator: "LTE", value: last },
    ],
    orderBy: [{ fieldName: "createdAt" }],
  });

joinSales("agreements", {
  changed: (context, order) => {
    const pessoaId = order.pessoa?.id;
    if (order.situacao !== "FECHADO" || !pessoaId) return;
    const agreement = context.records(ConvenioSchema).first({ match: { pessoaId } });
    if (!agreement?.ativo || agreement.envioConsumo !== EACH_SALE) return;
    // Only what was paid by the agreement's own method belongs in the statement. If a sale of 100
    // is paid with 30 in cash and 70 by the agreement, only the 70 is listed.
    const paid = (order.pagamentos ?? []).filter(
      ({ formaPagamentoId, situacao }) => formaPagamentoId === agreement.formaPagamentoId && situacao === "EFETIVADO",
    );
    // Titles point back to one instalment of a payment: payment "p1" with instalments 1 and 2
    // gives "p1-1" and "p1-2".
    const parts = paid.flatMap(({ id, parcelas = [] }) => parcelas.map(({ numero }) => `${id}-${numero}`));
    // Send the statement after the sale is stored.
    const { store, orgId } = context;
    context.afterwards(() => {
      const own = new Context(store, { orgId });
      // Without instalments nothing is looked up, and `tell` stops at the empty list.
      const list = parts.length
        ? titles(own).list({ match: { origem: "PEDIDO", origemId: parts, situacao: ["PENDENTE", "QUITADO"] } })
        : [];
      // Nobody awaits this promise, so a failure has to be caught here or it would be an unhandled
      // rejection.
      tell(own, agreement, list, dayText(today())).catch((failure: unknown) => report(own, agreement, failure));
    });
  },
});

/** The last finished week (Monday to Sunday) or month. */
export function lastPeriod(kind: string | undefined, day: Day): [first: Day, last: Day] {
  if (kind === "SEMANAL") {
    // Goes back to the last Sunday before `day`. On Wednesday the 15th `getUTCDay` gives 3, so the
    // week runs from Monday the 6th to Sunday the 12th. A Sunday gives 0, which becomes 7: that
    // day's own week is not over yet.
    const last = addDays(day, -(new Date(`${day}T12:00:00Z`).getUTCDay() || 7));
    return [addDays(last, -6), last];
  }
  // Any other kind, also none, means months. From 10 March, the 1st less one day is the last day
  // of February, and the period starts on 1 February.
  const last = addDays(`${day.slice(0, 7)}-01`, -1);
  return [`${last.slice(0, 7)}-01`, last];
}

/** Sends the statements that are due. What was sent is recorded, so that a second run sends nothing. */
export async function sendConsumption(context: Context, day = today()): Promise<void> {
  const records = context.records(ConvenioSchema);
  for (const agreement of records.list({ match: { ativo: true } })) {
    const { id = "", envioConsumo, envioConsumoPeriodo, consumoEnviadoAte } = agreement;
    if (envioConsumo !== BY_PERIOD) continue;
    const [first, last] = lastPeriod(envioConsumoPeriodo, day);
    // Days are year-month-day texts, so comparing them as text follows the calendar.
    if (consumoEnviadoAte && dayOf(consumoEnviadoAte) >= last) continue;
    // Reads the agreement again, since `tell` has awaited templates since the list was made and
    // older values would otherwise be written back.
    const done = () =>
      void records.update(id, { ...records.get(id), consumoEnviadoAte: startOf(last) }, { version: false });
    // Failures are caught for each agreement, so that one does not keep the next from being
    // handled.
    await tell(
      context,
      agreement,
      kept(sales(context, agreement, first, last)),
      `${dayText(first)} a ${dayText(last)}`,
      done,
    ).catch((failure: unknown) => report(context, agreement, failure));
  }
}
everyMorning(async (context) => {
  // Without an earlier morning only today runs. If the last one was Friday and today is Tuesday,
  // Saturday to Tuesday run one by one. The oldest must come first: once a later period is
  // recorded, the check in `sendConsumption` skips those before it.
  const last = lastMorning(context) ?? addDays(today(), -1);
  // Each period has its own list, also if it ended while the gateway was off.
  for (let day = addDays(last, 1); day <= today(); day = addDays(day, 1)) await sendConsumption(context, day);
});
