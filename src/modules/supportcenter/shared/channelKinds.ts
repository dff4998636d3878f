/** The kinds of channels on which customers write, in the order in which they are shown; for both sides. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";

/**
 * `value` is the number that `names` gives to the channel, and `key` the word by which
 * channelKindByKey finds it; both must be unique, since the lookups take the first match.
 */
interface ChannelKind {
  value: number;
  key: string;
  label: string;
  description: string;
  icon: string;
}

/**
 * Must equal both the "web" entry below and CHANNEL_WEB in `names`; widgetWebChannels picks its
 * channels by it.
 */
export const WEB_CHANNEL_TYPE = 3;

/**
 * The place in this list is also the sort order that channelKindOrder returns, so moving an entry
 * moves it wherever that is used. Not every channel in `names` has an entry: SMS and X have none,
 * and kindOfChannel finds nothing for them.
 */
export const CHANNEL_KINDS: readonly ChannelKind[] = [
  {
    value: 3,
    key: "web",
    label: "Chat do site",
    description: "Chat instalado no seu site, com aparência e regras próprias",
    icon: "ri-global-line",
  },
  {
    value: 1,
    key: "whatsapp",
    label: "WhatsApp",
    description: "Número conectado em Integrações",
    icon: "ri-whatsapp-line",
  },
  {
    value: 8,
    key: "instagram",
    label: "Instagram",
    description: "Conta profissional conectada em Integrações",
    icon: "ri-instagram-line",
  },
  {
    value: 7,
    key: "facebook",
    label: "Facebook",
    description: "Página conectada em Integrações",
    icon: "ri-messenger-line",
  },
  {
    value: 2,
    key: "telegram",
    label: "Telegram",
    description: "Bot conectado em Integrações",
    icon: "ri-telegram-line",
  },
  {
    value: 4,
    key: "email",
    label: "E-mail",
    description: "Gera o endereço que recebe os atendimentos por e-mail",
    icon: "ri-mail-line",
  },
  {
    value: 5,
    key: "phone",
    label: "Telefone",
    description: "Linha VoIP conectada em Integrações: as ligações tocam no atendimento",
    icon: "ri-phone-line",
  },
];

/**
 * The Record type makes the compiler ask for a number whenever the schema gains a channel.
 */
const names: Record<ChannelJson, number> = {
  CHANNEL_UNSPECIFIED: 0,
  CHANNEL_WHATSAPP: 1,
  CHANNEL_TELEGRAM: 2,
  CHANNEL_WEB: 3,
  CHANNEL_EMAIL: 4,
  CHANNEL_PHONE: 5,
  CHANNEL_SMS: 6,
  CHANNEL_FACEBOOK: 7,
  CHANNEL_INSTAGRAM: 8,
  CHANNEL_X: 9,
  CHANNEL_WHATSAPP_OFFICIAL: 10,
};

/** A channel travels as its name, and stands as its number on the screens. */
export function channelNumber(value: unknown): number {
  // A known name is looked up; numbers and numeric text go on to the next line, so "CHANNEL_WEB",
  // "3" and 3 all give 3.
  if (typeof value === "string" && value in names) return names[value as ChannelJson];
  // Anything unreadable, such as undefined or an unknown name, becomes 0, the unspecified channel.
  return Number(value) || 0;
}

/** The kind of a channel; both kinds of WhatsApp are shown as one. */
export const kindOfChannel = (value: unknown): ChannelKind | undefined => {
  const number = channelNumber(value);
  // The official WhatsApp, 10, has no entry of its own and borrows that of 1.
  return CHANNEL_KINDS.find((kind) => kind.value === (number === 10 ? 1 : number));
};

/**
 * The way back from number to name, for sending. It keeps 1 and 10 apart, unlike kindOfChannel,
 * and gives undefined for a number without a name.
 */
export const channelName = (value: number): ChannelJson | undefined =>
  (Object.keys(names) as ChannelJson[]).find((name) => names[name] === value);

export const channelKindByKey = (key: string): ChannelKind | null =>
  CHANNEL_KINDS.find((kind) => kind.key === key) ?? null;

export function channelKindOrder(value: number): number {
  const place = CHANNEL_KINDS.findIndex((kind) => kind.value === value);
  // What is not listed goes to the end: with seven kinds, Telegram gives 4 and an unlisted channel
  // 7.
  return place < 0 ? CHANNEL_KINDS.length : place;
}

const modes: Record<string, number> = { CHANNEL_NOTICE_MODE_ENABLED: 1, CHANNEL_NOTICE_MODE_DISABLED: 2 };

/**
 * Numbers pass unchanged; a missing or unknown mode becomes 0, which noticeModeOptions offers as
 * following the general setting.
 */
export const noticeModeValue = (value: unknown): number =>
  typeof value === "number" ? value : (modes[String(value)] ?? 0);

/** `general` is what the company's settings say; missing when it is not known. */
export const noticeModeOptions = (general?: boolean) => [
  {
    value: 0,
    text: `Seguir a configuração geral${general === undefined ? "" : general ? " (ligado)" : " (desligado)"}`,
  },
  { value: 1, text: "Ligado neste canal" },
  { value: 2, text: "Desligado neste canal" },
];

interface WidgetChannel {
  type?: unknown;
  widgetConfigId?: string;
  active?: boolean;
}

/**
 * Filters without copying, so the result holds the caller's own objects in their order;
 * otherWidgetChannels relies on this.
 */
export const widgetWebChannels = <Channel extends WidgetChannel>(
  channels: readonly Channel[],
  widgetId: string,
): Channel[] =>
  channels.filter((channel) => channelNumber(channel.type) === WEB_CHANNEL_TYPE && channel.widgetConfigId === widgetId);

/** The active one among them, else the first. */
export function widgetChannel<Channel extends WidgetChannel>(
  channels: readonly Channel[],
  widgetId: string,
): Channel | null {
  const own = widgetWebChannels(channels, widgetId);
  // Null only when the widget has no web channel at all.
  return own.find(({ active }) => active) ?? own[0] ?? null;
}

export function otherWidgetChannels<Channel extends WidgetChannel>(
  channels: readonly Channel[],
  widgetId: string,
): Channel[] {
  const main = widgetChannel(channels, widgetId);
  // Compares objects, not ids, which works because both calls filter the same list. With A
  // inactive and B active, widgetChannel picks B and this returns only A.
  return widgetWebChannels(channels, widgetId).filter((channel) => channel !== main);
}
