/*
 * Sends charges for a set of records by e-mail, WhatsApp or SMS through a service given by the
 * caller, and puts the answers into one `Outcome` shape for the dialog. E-mail and WhatsApp first
 * look for a contact typed on the card, which then receives everything. Otherwise each record goes
 * to its own customer, and those without a contact are left out and counted. If nobody remains,
 * `NobodyToCharge` is thrown before the service is called. SMS has a single path, by ids.
 */
import type { ChannelOptions } from "./ContaService";

/** What the dialog that sends charges needs of each record. */
export interface Charged {
  id: string;
  pessoa?: { id?: string; nome?: string; email?: string; telefone?: string };
  /**
   * Lets rows carry further members, which travel along when whole rows are passed to the service.
   */
  [member: string]: unknown;
}

export interface ChargingService<Row extends Charged = Charged> {
  record?: Partial<Charged>;
  crudListByIds?: (ids: string[]) => Promise<Row[]>;
  /**
   * Items are ids for SMS and for e-mail to one typed address, and whole rows for WhatsApp and for
   * e-mail to each customer.
   */
  sendPaymentLink: (
    items: (string | Row)[],
    email: string,
    channel: string,
    emailIntegrationId: string,
    options: ChannelOptions,
    messageTemplateId?: string,
  ) => Promise<{
    records?: object[];
    whatsappWeb?: { numero?: string; mensagem?: string }[];
    falhas?: string[];
    aviso?: string;
  }>;
}

export interface Card {
  email: string;
  nome: string;
  telefone: string;
  emailIntegrationId: string;
  whatsappIntegrationId: string;
  smsIntegrationId: string;
  templateName: string;
  templateLanguage: string;
  messageTemplateId: string;
  /** The message goes through the user's own app. */
  isLocalApp: boolean;
}

export interface Outcome {
  title: string;
  text: string;
  /**
   * With a typed contact or by SMS, these are the records that the service gave back or, if it
   * gave none, those passed to it.
   */
  sent: object[];
  whatsappWeb: { numero?: string; mensagem?: string }[];
  /** Who was left out, and why: paid meanwhile, or without an address. */
  falhas: string[];
}

/**
 * A class of its own lets callers tell a missing contact or connection from a failure of the
 * service.
 */
export class NobodyToCharge extends Error {}

/**
 * The customer's id decides, then name and e-mail together, then the record's own id. Two records
 * without any customer data therefore count as two customers.
 */
const customerOf = ({ pessoa, id }: Charged) =>
  pessoa?.id || `${pessoa?.nome ?? ""} ${pessoa?.email ?? ""}`.trim() || id;

/** One customer must not read what the others owe. */
export const hasSeveralCustomers = (rows: readonly Charged[]): boolean => new Set(rows.map(customerOf)).size > 1;

/**
 * Adds the full stop between the two parts itself, so `text` must come without one.
 */
const withNotice = (text: string, notice?: string) => (notice ? `${text}. ${notice}` : text);

/**
 * For 3 rows, 2 of them reachable and 1 failed, it says 1 sent and 1 without contact. The failed
 * one lowers the first number but is not part of the second.
 */
const report = (sent: number, reachable: number, all: number, label: string, way: string, lack: string) =>
  `${sent} ${label}(s) enviado(s) para o ${way} de cada cliente${all > reachable ? `. ${all - reachable} sem ${lack} cadastrado, não enviado(s)` : ""}`;

export async function chargeByEmail<Row extends Charged>(
  service: ChargingService<Row>,
  rows: Row[],
  card: Card,
  perClient: boolean,
  label: string,
): Promise<Outcome> {
  // An address of spaces alone counts as none, and the charge then goes to the customers' own
  // addresses.
  const address = perClient ? "" : card.email.trim();
  const { emailIntegrationId, messageTemplateId } = card;
  if (address) {
    const {
      records = [],
      falhas = [],
      aviso,
    } = await service.sendPaymentLink(
      rows.map(({ id }) => id),
      address,
      "email",
      emailIntegrationId,
      {},
      messageTemplateId,
    );
    return {
      title: "E-mail enviado!",
      text: withNotice(`Cobrança enviada para ${address}`, aviso),
      sent: records.length ? records : rows,
      whatsappWeb: [],
      falhas,
    };
  }
  const reachable = rows.filter(({ pessoa }) => pessoa?.email?.trim());
  if (!reachable.length) throw new NobodyToCharge("Preencha o e-mail no card ou o e-mail nas linhas da lista");
  const { falhas = [], aviso } = await service.sendPaymentLink(
    reachable,
    "",
    "email",
    emailIntegrationId,
    {},
    messageTemplateId,
  );
  return {
    title: "E-mails enviados!",
    text: withNotice(
      report(reachable.length - falhas.length, reachable.length, rows.length, label, "e-mail", "e-mail"),
      aviso,
    ),
    sent: reachable,
    whatsappWeb: [],
    falhas,
  };
}

export async function chargeByWhatsApp<Row extends Charged>(
  service: ChargingService<Row>,
  rows: Row[],
  card: Card,
  perClient: boolean,
  label: string,
): Promise<Outcome> {
  const { messageTemplateId, whatsappIntegrationId, templateName, templateLanguage, isLocalApp } = card;
  // Only the user's own app works without a connected account; this is checked before anything is
  // sent.
  if (!isLocalApp && !whatsappIntegrationId)
    throw new NobodyToCharge("Nenhuma conta de WhatsApp está conectada. Use o WhatsApp deste aparelho.");
  const options = isLocalApp
    ? { messageTemplateId }
    : { integrationId: whatsappIntegrationId, templateName, templateLanguage, messageTemplateId };
  // Name and phone are needed together. With just one of them the typed contact is ignored and the
  // rows' own phones are used.
  const [nome, telefone] = perClient ? ["", ""] : [card.nome.trim(), card.telefone.trim()];
  // Ready-made messages are passed on only for the user's own app; otherwise the caller gets an
  // empty list even if the service returned some.
  const own = (web: Outcome["whatsappWeb"] = []) => (isLocalApp ? web : []);
  if (nome && telefone) {
    // Works on copies, so the caller's rows keep their own names and phones. The rest of `pessoa`,
    // such as its id, is kept.
    const addressed = rows.map((row) => ({ ...row, pessoa: { ...row.pessoa, nome, telefone } }));
    const {
      records = [],
      whatsappWeb,
      falhas = [],
      aviso,
    } = await service.sendPaymentLink(addressed, "", "whatsapp", "", options);
    return {
      title: "WhatsApp enviado!",
      text: withNotice("Cobrança enviada", aviso),
      sent: records.length ? records : addressed,
      whatsappWeb: own(whatsappWeb),
      falhas,
    };
  }
  const reachable = rows.filter(({ pessoa }) => pessoa?.telefone?.trim());
  if (!reachable.length) throw new NobodyToCharge("Preencha nome e telefone no card ou o telefone nas linhas da lista");
  const { whatsappWeb, falhas = [], aviso } = await service.sendPaymentLink(reachable, "", "whatsapp", "", options);
  return {
    title: "WhatsApp enviado!",
    text: withNotice(
      report(reachable.length - falhas.length, reachable.length, rows.length, label, "telefone", "telefone"),
      aviso,
    ),
    sent: reachable,
    whatsappWeb: own(whatsappWeb),
    falhas,
  };
}

/**
 * Takes no contact from the card and does not filter rows by phone, so it never throws
 * `NobodyToCharge`.
 */
export async function chargeBySms<Row extends Charged>(
  service: ChargingService<Row>,
  rows: Row[],
  card: Card,
): Promise<Outcome> {
  const { smsIntegrationId, messageTemplateId } = card;
  const {
    records = [],
    falhas = [],
    aviso,
  } = await service.sendPaymentLink(
    rows.map(({ id }) => id),
    "",
    "sms",
    "",
    { smsIntegrationId, messageTemplateId },
  );
  return {
    title: "SMS enviado!",
    text: withNotice("Cobrança enviada por SMS", aviso),
    sent: records.length ? records : rows,
    whatsappWeb: [],
    falhas,
  };
}
