/** Writing to customers one by one is everyday work. Whoever writes to many in a day without the right to campaigns is told of. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { countText } from "../../../../src/core/format/numbers.ts";
import { today } from "../../../../src/core/money/days.ts";
import { isPhoneNumber } from "../../../../src/modules/messages/shared/addresses.ts";
import type { Context } from "../../../core/context.ts";
import { countOfDay } from "../../../core/dayNotices.ts";
import { forbidden } from "../../../core/errors.ts";
import { defineEvent } from "../../../core/notifications.ts";

const CAMPAIGNS = "marketing.campanha.cria";
const MANY = 50;
const FEW_ABROAD = 10;
/** From here on, the word of the week has it: who writes to some each day has written to all in the end. */
const SOME = 15;

const event = defineEvent({
  key: "comunicacao.mensagem.muitos",
  name: "Mensagens a muitos contatos",
  description: `Quem não cria campanhas escreveu a ${MANY} contatos ou mais durante o dia`,
  group: "marketing",
  permission: "sistema.usuario.altera",
});

/** Another sender's name, another address for answers and the type "campaign" belong to campaigns. */
export function demandOwnName(context: Context, { type, customFields = {} }: MessageJson): void {
  const isCampaign = type === "MESSAGE_TYPE_CAMPAIGN" || customFields.senderName || customFields.replyTo;
  if (isCampaign && !context.can(CAMPAIGNS))
    throw forbidden("Só quem cria campanhas escolhe o nome do remetente e o endereço para respostas.", CAMPAIGNS);
}

/** Tells of text messages abroad: each costs the company many times as much, and some pay whoever owns the number. */
export function tellAbroad(context: Context, phones: readonly string[]): void {
  const names = phones.filter((phone) => !isPhoneNumber(phone));
  if (names.length < FEW_ABROAD || context.can("sistema.usuario.altera")) return;
  const titleOf = (count: number) => `${context.user.name} enviou ${count} SMS para fora do Brasil`;
  countOfDay(context, event, { about: "SMS para fora", names, titleOf });
}

const WRITTEN = "gateway.WrittenToday";
const MOST_KEPT = 2000;
interface Written {
  day: string;
  addresses: string[];
  /** Text messages, each of which costs the company money. */
  sms?: number;
}

/** Counts the addresses to which the user has sent his own words, whichever way they went, and how many text messages it took. */
export function noteWritten(context: Context, to: readonly string[], sms = 0): void {
  const { store, orgId, user } = context;
  if (context.can("sistema.usuario.altera")) return;
  const stored = store.get(WRITTEN, orgId, user.id!)?.data as Partial<Written> | undefined;
  const isToday = stored?.day === today();
  const known = new Set(isToday ? stored.addresses : []);
  const before = (isToday && stored.sms) || 0;
  const texts = before + sms;
  const added = [...new Set(to)].filter((address) => !known.has(address));
  const all = [...known, ...added];
  store.put(WRITTEN, orgId, { id: user.id!, data: { day: today(), addresses: all.slice(0, MOST_KEPT), sms: texts } });
  // Whoever makes campaigns writes to many each week.
  const entry = { callsFrom: context.can(CAMPAIGNS) ? Infinity : MANY, isHabit: true };
  if (sms && texts >= MANY) {
    const names = Array<string>(before < MANY ? texts : sms).fill(to[0]!);
    const titleOf = (count: number) => `${user.name} enviou ${count} SMS hoje`;
    countOfDay(context, event, { ...entry, about: "SMS", names, titleOf });
  }
  if (!added.length || all.length < SOME) return;
  const names = known.size < SOME ? all : added;
  const titleOf = (count: number) => `${user.name} escreveu a ${countText(count, "contato", "contatos")} hoje`;
  countOfDay(context, event, { ...entry, about: "", names, titleOf });
}
