/** Electronic signatures: a document is frozen when it is sent; each signer has his own link, and signs once. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import {
  EsignService,
  type EnvelopeJson,
  type SendItemJson,
  type SendRequestJson,
  type SendResultJson,
  type SignerJson,
} from "#schema/esign/esign_pb.js";
import { LegalDocumentSchema } from "#schema/legaldocs/documents_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { isEmail, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isPastValidity } from "../../../src/modules/orders/shared/quoteReminders.ts";
import { inWorkerThread } from "../../core/threads.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import { defineEvent, notify, notifyKeeper } from "../../core/notifications.ts";
import { publicAddress } from "../../core/pages.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { digest } from "../../core/digest.ts";
import { everyMorning } from "../../core/starting.ts";
import { cyclesOf, isLatest } from "../contracts/shared/cycles.ts";
import { demandWindow, send, whatsAppOf } from "../messages/shared/sending.ts";
import { JUST_NOW } from "../messages/shared/sentBefore.ts";
import { orders } from "../orders/shared/orders.ts";
import { addressNow, provenAddress } from "../people/shared/contacts.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { readDrawing } from "./drawing.ts";
import { cancelEnvelopesOf, current, envelopes, isOpen, makeCode, shownSigner } from "./envelopes.ts";
import { hasFile, keepFile, readFile } from "./shared/envelopeFiles.ts";
import { printed, storedText, tellOrigin, type Printed } from "./origins.ts";
import type { Seal } from "./signedPdf.ts";

const method = EsignService.method;
const PURPOSE = "esign";
const MOST_BYTES = 15 * 1024 * 1024;
/**
 * Limits the picture as sent, in bytes after base64 is decoded. `readDrawing` limits the unpacked
 * size separately.
 */
const MOST_DRAWING = 500_000;
const USUAL_DAYS = 30;
const DAY = 86_400_000;
/**
 * An integration id that stands for the user's own WhatsApp: `deliver` then sends nothing and
 * returns the text, and reminders skip such signers.
 */
const LOCAL = "local";

/**
 * A missing or blank text falls back to the default. It is read anew at each call: `openSigning`
 * hands out its digest, and `sign` compares that with the text of the moment, so a term edited in
 * between has to be read again.
 */
const termOf = (context: Context): string =>
  context.records(ConfigSchema).find(context.orgId)?.esign?.acceptanceTermText?.trim() ||
  "Li o documento e concordo com ele. Aceito assiná-lo eletronicamente, e que a data, o endereço de rede, o navegador e, se eu permitir, a minha posição fiquem registrados como prova da assinatura.";

// --- Sending documents

const linkOf = (context: Context, envelope: EnvelopeJson, signer: SignerJson): string => {
  // Days left, rounded up and at least one: 36 hours give 2, and an envelope just past its end
  // still gives 1. The link may therefore outlast the envelope, which is why `sign` asks `isOpen`
  // as well.
  const days = Math.max(1, Math.ceil((Date.parse(envelope.expiresAt!) - Date.now()) / DAY));
  // Bind the link to the signer's addresses, so that one sent to a wrong address ends when that is corrected.
  const terms = { days, same: `${envelope.id}/${signer.id}`, to: [signer.email, signer.phone].join(" ") };
  // The token carries only the two ids. `openFor` looks both up again, so the page shows the
  // envelope as it is stored then.
  return `/assinar/${makeLink(context, PURPOSE, { id: envelope.id!, signer: signer.id! }, terms)}`;
};

interface Way {
  channel?: string;
  emailIntegrationId?: string;
  whatsappIntegrationId?: string;
}

/** Sends the link; answers the text for the user's own WhatsApp, or nothing if the message was sent. */
function deliver(
  context: Context,
  envelope: EnvelopeJson,
  signer: SignerJson,
  { channel = "CHANNEL_EMAIL", emailIntegrationId, whatsappIntegrationId }: Way,
  isReminder = false,
): string {
  const path = linkOf(context, envelope, signer);
  const org = context.orgs.find(context.orgId);
  const text = [
    `Olá, ${signer.name}!`,
    isReminder
      ? `O documento de ${companyName(org)} ainda espera pela sua assinatura: ${envelope.title}.`
      : `${companyName(org)} enviou um documento para você assinar: ${envelope.title}.`,
    envelope.message,
  ]
    .filter(Boolean)
    .join("\n\n");
  // Stored messages are read by colleagues, so the link with which one signs stands beside the text.
  const link = () => ({ text: "Ler e assinar", path });
  // The content of an e-mail is HTML. The ampersand has to be replaced first, or those of the
  // other replacements would be escaped again; line breaks come last, since their tags would
  // otherwise be escaped too.
  if (channel === "CHANNEL_EMAIL") {
    send(
      context,
      [
        {
          channel,
          type: "MESSAGE_TYPE_NOTICE",
          participantIds: [signer.email!],
          participantNames: [signer.name!],
          title: `${isReminder ? "Lembrete: falta assinar" : "Para assinar:"} ${envelope.title}`,
          content: text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll("\n", "<br>"),
          integrationId: emailIntegrationId,
          documentId: envelope.recordId,
        },
      ],
      link,
    );
    // The empty text tells `sendItem` that the user has nothing left to send himself.
    return "";
  }
  // This text leaves through the user's own phone, so it needs the full public address. The other
  // ways pass the bare path beside the text.
  if (whatsappIntegrationId === LOCAL) return `${text}\n\n${publicAddress(path)}`;
  demandWindow(context, whatsappIntegrationId, signer.phone);
  send(
    context,
    [
      {
        channel: whatsAppOf(context, whatsappIntegrationId) as ChannelJson,
        type: "MESSAGE_TYPE_NOTICE",
        participantIds: [signer.phone!],
        content: text,
        integrationId: whatsappIntegrationId,
        documentId: envelope.recordId,
      },
    ],
    link,
  );
  return "";
}

/**
 * Reduces the two integration ids to the one of the chosen channel and keeps it with the signer,
 * so that `remindOne` can use the same way later. It hands the id back to `deliver` under both
 * names, and the channel decides which one counts.
 */
const wayKept = ({ channel = "CHANNEL_EMAIL", emailIntegrationId, whatsappIntegrationId }: Way): SignerJson => ({
  channel,
  integrationId: channel === "CHANNEL_EMAIL" ? emailIntegrationId : whatsappIntegrationId,
});

/**
 * Checks only the address that the channel uses: by e-mail the phone may be empty, and the
 * reverse. A phone needs at least 10 digits once everything else is removed, so "11 98765" with
 * its 7 is refused. `sendItem`, `resend` and `remindOne` all call this before they deliver.
 */
function demandReachable(signers: readonly SignerJson[], channel = "CHANNEL_EMAIL"): void {
  if (!signers.length) throw invalid("Informe quem assina.");
  for (const { name = "", email = "", phone = "" } of signers) {
    if (!name.trim()) throw invalid("Informe o nome de quem assina.");
    if (channel === "CHANNEL_EMAIL" ? !isEmail(email.trim()) : onlyNumber(phone).length < 10)
      throw invalid(`${name} está sem ${channel === "CHANNEL_EMAIL" ? "e-mail" : "telefone"}.`);
  }
}

const signedPdf = new URL("./signedPdf.ts", import.meta.url);
/**
 * Work on a PDF can take long and would hold up all other requests, so both functions run in a
 * worker thread. They are found by the names given as text, so renaming one in `signedPdf.ts`
 * means changing it here too.
 */
const isPdf = inWorkerThread<Uint8Array, boolean>(signedPdf, "isPdf");
const sealed = inWorkerThread<Seal, Uint8Array>(signedPdf, "sealed");

async function uploaded(context: Context, { title = "", upload }: SendItemJson): Promise<Printed> {
  const content = Buffer.from(upload?.base64Content ?? "", "base64");
  // The size is checked before `isPdf`, so that a file over the limit is never handed to the
  // worker.
  if (content.length > MOST_BYTES) throw invalid("O PDF pode ter no máximo 15 MB.");
  if (!(await isPdf(context, content))) throw invalid("O arquivo não é um PDF que possa ser assinado.");
  // A blank title falls back to the file name without its ending: "Contrato.PDF" becomes
  // "Contrato". With neither, the title is "Documento".
  return { title: title.trim() || (upload?.fileName ?? "Documento").replace(/\.pdf$/i, ""), content };
}

/** A new envelope replaces the open one of the record, unless somebody has signed that already, or a colleague has sent it just now. */
function demandUnsigned(context: Context, recordId: string): void {
  for (const envelope of envelopes(context).list({ match: { recordId } })) {
    if (!isOpen(current(envelope))) continue;
    const { userName, createdAt = "", fields } = envelope;
    // Only envelopes of other users count as sent just now. Whoever sent the open one may replace
    // it at once, as long as nobody has signed it.
    if (fields?.userId !== context.user.id && Date.parse(createdAt) > Date.now() - JUST_NOW)
      throw invalid(
        `${userName} acabou de enviar este documento para assinatura. Para enviar de novo, cancele antes esse envio em Assinaturas.`,
      );
    const signer = envelope.signers?.find(({ signedAt }) => signedAt);
    if (signer)
      throw invalid(
        `${signer.name} já assinou o envio de ${dayText(dayOf(envelope.createdAt!))}. Para enviar de novo, cancele antes esse envio em Assinaturas.`,
      );
  }
}

async function sendItem(context: Context, item: SendItemJson, request: SendRequestJson): Promise<SendResultJson> {
  // Remembers the text from which the PDF is about to be made. Making it awaits, and a colleague
  // may edit the record meanwhile; the comparison inside the transaction finds that out before
  // anything is kept.
  const before = storedText(context, item.module, item.recordId ?? "");
  // If the origin names its own signers, they replace those of the item. An upload names none, so
  // the item's signers are used. The extra ones come after either.
  const {
    title,
    content,
    signers: own,
  } = item.module === "ORIGIN_MODULE_UPLOAD"
    ? await uploaded(context, item)
    : await printed(context, item.module, item.recordId ?? "");
  // Extra signers without a name are dropped, and those without a role become witnesses. The role
  // matters later: `sign` lets a witness sign although the quote's validity is over.
  const extra = (request.extraSigners ?? [])
    .filter(({ name }) => name?.trim())
    .map((signer) => ({
      ...signer,
      role: signer.role && signer.role !== "SIGNER_ROLE_UNSPECIFIED" ? signer.role : ("SIGNER_ROLE_WITNESS" as const),
    }));
  const sentAt = new Date().toISOString();
  // Takes over only the members listed here, under a new id. A `signedAt` or `openedAt` in the
  // request therefore does not reach the stored signer.
  const signers = [...(own ?? item.signers ?? []), ...extra].map(
    ({ name = "", email = "", phone = "", cpf, role = "SIGNER_ROLE_PARTY" }): SignerJson => ({
      id: newId(),
      name: name.trim(),
      email: email.trim(),
      phone: onlyNumber(phone),
      cpf,
      role,
      sentAt,
      ...wayKept(request),
    }),
  );
  demandReachable(signers, request.channel);
  // The id is made ahead of the record, because the file is kept under it before the envelope is
  // created.
  const id = newId();
  // There is no await from here on. File, old envelope, new envelope and messages belong to one
  // transaction, so that a refusal at the last signer does not leave an envelope sent by halves.
  return context.transaction(() => {
    if (storedText(context, item.module, item.recordId ?? "") !== before)
      throw invalid(
        `${title} mudou enquanto o PDF era feito. Nada foi enviado: confira o que vale agora e envie de novo.`,
      );
    // The file is never changed afterwards.
    keepFile(context, id, "pdf", content);
    // The days of the request come first, then the company's setting, then 30. Zero counts as not
    // given in both places, and a setting that is no number is passed over as well.
    const days =
      request.expirationDays ||
      Number(context.records(ConfigSchema).find(context.orgId)?.esign?.expirationDays) ||
      USUAL_DAYS;
    // End the record's older envelope, so that nobody signs two versions.
    if (item.recordId) {
      // The check has to come before the cancelling, or a signed envelope would be ended. Both
      // have to come before `create`, or the new envelope would be found among the open ones of
      // the record and cancelled itself.
      demandUnsigned(context, item.recordId);
      cancelEnvelopesOf(context, item.recordId, "Enviado de novo");
    }
    // The digest is taken from the same bytes that were kept above, so it identifies the document
    // as sent, without the page of signatures that is added later.
    const envelope = envelopes(context).create(
      {
        title,
        module: item.module,
        recordId: item.recordId,
        signers,
        status: "ENVELOPE_STATUS_SENT",
        createdAt: sentAt,
        expiresAt: new Date(Date.now() + days * DAY).toISOString(),
        message: request.message?.trim(),
        hash: digest(content),
        verificationCode: makeCode(),
        userName: context.user.name,
        fileName: `${title.replace(/[\\/:*?"<>|]/g, "-")}.pdf`,
      },
      id,
    );
    // Every signer gets his message here. `deliver` answers a text only for the user's own
    // WhatsApp, so the list holds just the messages that the user still has to send, and is empty
    // for the other ways.
    const whatsappWebMessages = signers
      .map((signer) => ({ name: signer.name, phone: signer.phone, text: deliver(context, envelope, signer, request) }))
      .filter(({ text }) => text);
    tellOrigin(context, envelope);
    return { envelopeId: id, whatsappWebMessage: whatsappWebMessages[0]?.text ?? "", whatsappWebMessages, error: "" };
  });
}

rule(method.send, async (request, context) => {
  const { items = [] } = request;
  if (!items.length) throw invalid("Escolha os documentos.", "items");
  if (items.length > 100) throw invalid("Envie no máximo 100 documentos de uma vez.", "items");
  const results: SendResultJson[] = [];
  for (const item of items) {
    try {
      results.push(await sendItem(context, item, request));
    } catch (failure) {
      // A refusal concerns one document and becomes its result, while the others go on. Results
      // stay in the order of the items: if the second of three is refused, the middle result holds
      // only its error. Any other failure ends the request.
      if (!(failure instanceof Refusal)) throw failure;
      results.push({ error: failure.message });
    }
  }
  return { results };
});

// Sorts by newest first unless the request asks for another order, and passes each envelope
// through `current` before it is shown.
rule(method.list, (request, _context, generic) => {
  const { filter = {} } = request;
  const { envelopeList = [] } = generic({
    ...request,
    filter: {
      ...filter,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" }],
    },
  });
  return { envelopeList: envelopeList.map(current) };
});
rule(method.get, ({ id = "" }, context) => ({ envelope: current(envelopes(context).get(id)) }));

rule(method.resend, ({ id = "", signerId, email = "", phone = "", channel, whatsappIntegrationId }, context) =>
  context.transaction(() => {
    const envelope = current(envelopes(context).get(id));
    if (!isOpen(envelope)) throw invalid("Este envio já terminou. Envie o documento de novo.");
    const signer = envelope.signers?.find((candidate) => candidate.id === signerId);
    if (!signer) throw notFound("Este signatário não está no envio.");
    if (signer.signedAt) throw invalid(`${signer.name} já assinou.`);
    // A blank address keeps the stored one. The new `sentAt` also restarts the interval for
    // reminders, and `wayKept` comes last so that the new way replaces the old. For e-mail no
    // integration is passed here, so one kept earlier is cleared.
    const next: SignerJson = {
      ...signer,
      email: email.trim() || signer.email,
      phone: onlyNumber(phone) || signer.phone,
      sentAt: new Date().toISOString(),
      ...wayKept({ channel, whatsappIntegrationId }),
    };
    demandReachable([next], channel);
    const kept = envelopes(context).update(id, {
      ...envelope,
      signers: envelope.signers!.map((other) => (other.id === signerId ? next : other)),
    });
    return { whatsappWebMessage: deliver(context, kept, next, { channel, whatsappIntegrationId }) };
  }),
);
/** Sends reminders to open signers, by the way of the first link, at the company's interval. */
function remind(context: Context): void {
  // A missing, zero or negative interval means that the company wants no reminders.
  const interval = Number(context.records(ConfigSchema).find(context.orgId)?.esign?.reminderIntervalDays) || 0;
  if (interval <= 0) return;
  const open = envelopes(context).list({ match: { status: ["ENVELOPE_STATUS_SENT", "ENVELOPE_STATUS_PARTIAL"] } });
  for (const { id = "" } of open) {
    // The envelope is read again here and in `remindOne`, because each reminder writes the whole
    // list of signers. With a copy from before the loop, the second signer's update would undo the
    // first one's new `sentAt`.
    for (const { id: signerId } of envelopes(context).get(id).signers ?? []) {
      try {
        // One transaction for each signer, so that a refusal affects only his reminder.
        context.transaction(() => remindOne(context, id, signerId!, interval));
      } catch (failure) {
        // Go on with the others if one address is wrong.
        if (!(failure instanceof Refusal)) throw failure;
        console.warn(`A reminder to sign did not go out: ${failure.message}`);
      }
    }
  }
}

const moved = defineEvent({
  key: "assinaturas.contato",
  name: "Contato de quem assina mudou",
  description: "Um lembrete para assinar não saiu, porque o contato da pessoa mudou há pouco no cadastro",
  group: "vendas",
  hasGroups: true,
});

/**
 * Phones are reduced to digits because signers' phones are stored that way. A formatted number
 * would otherwise look like another contact.
 */
const onlyKnown = (context: Context, person: PersonJson, member: "email" | "phone"): string => {
  const address = provenAddress(context, person, member);
  return member === "phone" ? onlyNumber(address) : address;
};

/**
 * Nothing for other origins, so `isDecided` and `lapsedQuote` let envelopes that are no quotes
 * pass.
 */
const quoteOf = (context: Context, { module, recordId = "" }: EnvelopeJson): PedidoJson | undefined =>
  module === "ORIGIN_MODULE_QUOTE" ? orders(context).find(recordId) : undefined;

/** Whether it is a quote that its customer has refused or bought, or whose validity is over: he is not asked to sign it again. */
function isDecided(context: Context, envelope: EnvelopeJson): boolean {
  const quote = quoteOf(context, envelope);
  if (!quote) return false;
  const isRefused = quote.respostaCliente === "RESPOSTA_CLIENTE_RECUSADO";
  return quote.situacao !== "PENDENTE" || isRefused || isPastValidity(quote);
}

function remindOne(context: Context, id: string, signerId: string, interval: number): void {
  const envelope = current(envelopes(context).get(id));
  const signer = envelope.signers!.find((one) => one.id === signerId)!;
  const { signedAt, sentAt = envelope.createdAt, channel = "CHANNEL_EMAIL", integrationId } = signer;
  // Counts in whole days from the last sending: a link sent on the 10th with an interval of 3 is
  // due from the 13th. Each reminder renews `sentAt`, so the next is due on the 16th at the
  // earliest.
  const isDue = sentAt && addDays(dayOf(sentAt), interval) <= today();
  // A WhatsApp signer without an integration counts as reached by the user's own phone too, since
  // there is nothing to send with.
  const isOwnPhone = channel !== "CHANNEL_EMAIL" && (!integrationId || integrationId === LOCAL);
  // Skip links that were sent by the user's own WhatsApp.
  if (!isOpen(envelope) || signedAt || !isDue || isOwnPhone || isDecided(context, envelope)) return;
  // Do not remind an address that the signer no longer has: somebody else could sign in his name.
  const person = context.records(PersonSchema).first({ match: { cpfCnpj: onlyCpfCnpj(signer.cpf) || "-" } });
  // Takes the contacts valid now, starting from those kept with the signer. Without a matching
  // person the id is undefined.
  const [email, phone] = (["email", "phone"] as const).map((member) =>
    addressNow(context, person?.id, member, signer[member]),
  );
  const next = { ...signer, email, phone: onlyNumber(phone), sentAt: new Date().toISOString() };
  demandReachable([next], channel);
  const signers = envelope.signers!.map((other) => (other.id === signerId ? next : other));
  // Reads `signers` only when called, so the exchange made in the branch below is what gets stored
  // there.
  const keep = () => envelopes(context).update(id, { ...envelope, signers }, { version: false });
  const member = channel === "CHANNEL_EMAIL" ? "email" : "phone";
  // Stops only if the address differs from the one last used and is not the proven one either. The
  // signer then keeps his old address but gets the new `sentAt`, so the notice comes once per
  // interval and not every morning.
  if (person && next[member] !== signer[member] && next[member] !== onlyKnown(context, person, member)) {
    // Whoever can change people could have the link sent to himself: somebody has to send it there.
    signers.splice(signers.indexOf(next), 1, { ...signer, sentAt: next.sentAt });
    keep();
    notify(context, {
      event: moved,
      title: `${signer.name} tem outro contato no cadastro`,
      body: "O lembrete para assinar não foi enviado. Confira o contato com quem assina, e envie o link de novo.",
      actionUrl: "/assinaturas",
    });
    return;
  }
  // The new address is stored before the link is made, since the link is bound to it.
  const kept = keep();
  deliver(
    context,
    kept,
    next,
    { channel, emailIntegrationId: integrationId, whatsappIntegrationId: integrationId },
    true,
  );
}
everyMorning(remind);

rule(method.cancel, ({ id = "", reason = "" }, context) =>
  context.transaction(() => {
    const envelope = current(envelopes(context).get(id));
    // Cancelling twice answers the envelope as it is. This has to come before `isOpen`, which
    // would turn the repeated call into a refusal.
    if (envelope.status === "ENVELOPE_STATUS_CANCELED") return { envelope };
    if (!isOpen(envelope)) throw invalid("Só envios em andamento podem ser cancelados.");
    if (!reason.trim()) throw invalid("Informe o motivo.", "reason");
    return {
      envelope: envelopes(context).update(id, {
        ...envelope,
        status: "ENVELOPE_STATUS_CANCELED",
        reason: reason.trim(),
      }),
    };
  }),
);

async function fileOf(context: Context, envelope: EnvelopeJson) {
  // Sealing comes first, so that a completed document is delivered with its page of signatures
  // even if that could not be added when the last person signed. Before completion, the file as
  // sent is delivered.
  await demandSeal(context, envelope);
  const { id = "", fileName } = envelope;
  const kind = hasFile(context, id, "signed.pdf") ? "signed.pdf" : "pdf";
  return { pdfBase64: readFile(context, id, kind).toString("base64"), fileName };
}
rule(method.download, ({ id = "" }, context) => fileOf(context, envelopes(context).get(id)));

// --- The signer's page

function openFor(store: Store, token?: string): { context: Context; envelope: EnvelopeJson; signer: SignerJson } {
  // The visitor has no session: company, envelope and signer all come from the token.
  const { context, data } = openLink<{ id: string; signer: string }>(store, PURPOSE, token);
  const found = envelopes(context).find(data.id);
  const signer = found?.signers?.find(({ id }) => id === data.signer);
  if (!found || !signer) throw notFound("Este documento não existe mais.");
  // Only a cancelled envelope is refused here. Completed and expired ones still open, so that
  // signers can read and download them; `sign` makes its own check.
  const envelope = current(found);
  if (envelope.status === "ENVELOPE_STATUS_CANCELED")
    throw notFound("O pedido de assinatura foi cancelado por quem o enviou.");
  return { context, envelope, signer };
}

rule(method.openSigning, ({ token }, { store }) => {
  const { context, envelope, signer } = openFor(store, token);
  // Only the first opening is recorded; later visits leave its time unchanged.
  if (!signer.openedAt) {
    const openedAt = new Date().toISOString();
    context.transaction(() =>
      envelopes(context).update(envelope.id!, {
        ...envelopes(context).get(envelope.id!),
        signers: envelope.signers!.map((other) => (other.id === signer.id ? { ...other, openedAt } : other)),
      }),
    );
  }
  const org = context.orgs.find(context.orgId);
  const termText = termOf(context);
  // `termTextHash` has to come back with the signature. The other signers are shown through
  // `shownSigner`, which leaves out their addresses and masks the CPF.
  return {
    companyName: companyName(org),
    companyLogo: org?.logoLink,
    title: envelope.title,
    message: envelope.message,
    signerName: signer.name,
    termText,
    termTextHash: digest(termText),
    envelopeStatus: envelope.status,
    signed: Boolean(signer.signedAt),
    expiresAt: envelope.expiresAt,
    signers: envelope.signers?.map(shownSigner),
    hash: envelope.hash,
  };
});
rule(method.signingDocument, ({ token }, { store }) => {
  const { context, envelope } = openFor(store, token);
  return fileOf(context, envelope);
});

const completed = defineEvent({
  key: "assinaturas.concluida",
  name: "Documento assinado",
  description: "Todos assinaram um documento que você enviou para assinatura",
  group: "vendas",
  permission: "juridico.assinatura.consulta",
});

/** A signed termination ends a text: whoever charges by the month has to end that as well. */
function goesOnAfter(context: Context, { recordId = "" }: EnvelopeJson): string {
  const texts = context.records(LegalDocumentSchema);
  const { kind, source, terminatesId = "" } = texts.find(recordId) ?? {};
  if (kind !== "DOCUMENT_KIND_TERMINATION") return "";
  // The contract's order is found by the source of the termination itself or, if it has none, by
  // that of the text it ends. With neither, the search gets an empty id.
  const order = orders(context).find(source?.id || texts.find(terminatesId)?.source?.id || "");
  const latest = order?.contract && cyclesOf(context, order).findLast(isLatest);
  // Speaks up only while the latest cycle is still active; otherwise the empty text drops out of
  // the notice.
  return order && latest?.contract?.status === "CONTRACT_STATUS_ACTIVE"
    ? `${documentLabel(order)} continua sendo cobrado até alguém o cancelar`
    : "";
}

/** Whoever has sent a link could open it himself: the person whose name was signed hears of it, unless it went to where he proves who he is. */
function tellSigned(context: Context, envelope: EnvelopeJson, signer: SignerJson): void {
  const { title, module, recordId = "", createdAt, completedAt } = envelope;
  const { name = "", email = "", phone = "", channel = "CHANNEL_EMAIL", integrationId } = signer;
  const people = context.records(PersonSchema);
  const cpfCnpj = onlyCpfCnpj(signer.cpf);
  // Asks for two so that a doubtful match shows: if two people called Ana are on file and the
  // signer gave no CPF, nobody is told, since the news could reach the wrong one.
  const [person, other] = people.list({ match: cpfCnpj ? { cpfCnpj } : { name }, limit: 2 });
  if (!person || other) return;
  const isMail = channel === "CHANNEL_EMAIL";
  // Compares the address that got the link with the proven one of the same kind. For WhatsApp that
  // is not enough: the message must also have gone out by an integration, because a text for the
  // user's own phone passes through his hands.
  const isHis = isMail ? email === onlyKnown(context, person, "email") : phone === onlyKnown(context, person, "phone");
  if (isHis && (isMail || (integrationId && integrationId !== LOCAL))) return;
  // A quote's customer has just heard that it is approved.
  const isQuote = module === "ORIGIN_MODULE_QUOTE" && completedAt;
  if (isQuote && orders(context).find(recordId)?.pessoa?.id === person.id) return;
  // Anybody can name a file of his own.
  const what = module === "ORIGIN_MODULE_UPLOAD" ? `um documento de ${dayText(dayOf(createdAt!))}` : title;
  tellCustomer(context, person.id, (company) => ({
    subject: `Documento assinado em ${company}`,
    text: `Foi assinado em seu nome: ${what}.`,
  }));
}

/** The quote that waits for a signature, once its validity is over: its prices no longer hold. */
function lapsedQuote(context: Context, envelope: EnvelopeJson): PedidoJson | undefined {
  // Narrower than `isDecided`: a quote that is no longer pending does not count as lapsed, so its
  // late validity does not block the signature.
  const quote = quoteOf(context, envelope);
  return quote?.situacao === "PENDENTE" && isPastValidity(quote) ? quote : undefined;
}

rule(method.sign, async (request, visitor) => {
  const {
    token,
    termAccepted,
    termTextHash,
    signatureType,
    signaturePngBase64 = "",
    typedName = "",
    geolocation,
  } = request;
  const { context, envelope, signer } = openFor(visitor.store, token);
  // Signed already: a double click, or a retry after a lost answer.
  if (signer.signedAt) return { envelopeStatus: envelope.status };
  // Comes after the answer for those who have signed already, so that a repeated request still
  // succeeds once the envelope is completed or expired.
  if (!isOpen(envelope)) throw invalid("O prazo para assinar terminou. Peça um novo envio.");
  // Witnesses do not accept the prices, so an expired validity does not stop them.
  const lapsed = signer.role === "SIGNER_ROLE_WITNESS" ? undefined : lapsedQuote(context, envelope);
  if (lapsed) throw invalid(`Este orçamento venceu em ${dayText(dayOf(lapsed.validade!))}. Peça mais prazo à empresa.`);
  if (!termAccepted) throw invalid("Aceite o termo para assinar.", "termAccepted");
  if (termTextHash !== digest(termOf(context)))
    throw invalid("O termo mudou. Abra o link de novo e leia-o antes de assinar.", "termTextHash");
  const isDrawn = signatureType === "SIGNATURE_TYPE_DRAWN";
  const drawing = Buffer.from(signaturePngBase64.replace(/^data:image\/png;base64,/, ""), "base64");
  // The size is compared first, so that a larger file is never unpacked. A typed signature leaves
  // this undefined without an error; a drawn one is refused if it is too large or unreadable.
  const picture = isDrawn && drawing.length <= MOST_DRAWING ? readDrawing(drawing) : undefined;
  if (isDrawn && !picture) throw invalid("Desenhe a sua assinatura.", "signaturePngBase64");
  if (!isDrawn && typedName.trim().length < 3) throw invalid("Escreva o seu nome.", "typedName");

  const signed = context.transaction(() => {
    // Reads the envelope again, since the update writes it whole. If it is completed by now, or
    // this signer has signed, the first signature stays as it is.
    const now = envelopes(context).get(envelope.id!);
    if (now.completedAt) return now;
    const signers = now.signers!.map((other): SignerJson =>
      other.id !== signer.id || other.signedAt
        ? other
        : {
            ...other,
            signedAt: new Date().toISOString(),
            signatureType,
            typedName: isDrawn ? "" : typedName.trim(),
            ip: visitor.caller.ip,
            userAgent: visitor.caller.browser?.slice(0, 300),
            termHash: termTextHash,
            ...(geolocation && Number.isFinite(geolocation.latitude) && { geolocation }),
          },
    );
    // Kept under the ids of envelope and signer together; `demandSeal` looks for the drawings by
    // the same name.
    if (picture) keepFile(context, `${now.id}-${signer.id}`, "drawn.png", picture);
    // Witnesses count as well: with one of two signatures the envelope is partial, and only the
    // last one sets `completedAt` and tells origin and sender.
    const isDone = signers.every(({ signedAt }) => signedAt);
    const next = envelopes(context).update(now.id!, {
      ...now,
      signers,
      status: isDone ? "ENVELOPE_STATUS_COMPLETED" : "ENVELOPE_STATUS_PARTIAL",
      ...(isDone && { completedAt: new Date().toISOString() }),
    });
    if (isDone) {
      tellOrigin(context, next);
      const names = signers.map(({ name }) => name).join(", ");
      // Joins the names with the warning about a contract that is still charged, and drops the
      // warning if it is empty.
      const body = [names, goesOnAfter(context, next)].filter(Boolean).join(". ");
      const notice = { title: `${next.title}: todos assinaram`, body, actionUrl: "/assinaturas" };
      notifyKeeper(context, { event: completed, ...notice }, next.fields?.userId);
    }
    tellSigned(context, next, signer);
    return next;
  });
  // Stands outside the transaction because sealing awaits a worker. The signature is stored by
  // then, so a failure here does not lose it, and `fileOf` or `verify` seals later.
  await demandSeal(context, signed);
  return { envelopeStatus: signed.status };
});

/** Adds the page of signatures to a document that all have signed. After a crash, this is done at the next request. */
async function demandSeal(context: Context, envelope: EnvelopeJson): Promise<void> {
  const id = envelope.id!;
  // A function and not a value, because it is asked again after the await, when another request
  // may have finished.
  const isSealed = () => hasFile(context, id, "signed.pdf");
  // Returns at once unless everybody has signed, the sealed file is missing and the original is
  // there, so callers may call it for any envelope.
  if (envelope.status !== "ENVELOPE_STATUS_COMPLETED" || isSealed() || !hasFile(context, id, "pdf")) return;
  const drawn = (envelope.signers ?? []).filter((signer) => hasFile(context, `${id}-${signer.id}`, "drawn.png"));
  // Signers who typed their names have no picture and are absent from this map.
  const drawings = new Map(drawn.map((signer) => [signer.id!, readFile(context, `${id}-${signer.id}`, "drawn.png")]));
  const isHidden = Boolean(context.records(ConfigSchema).find(context.orgId)?.esign?.sealDisabled);
  const content = await sealed(context, {
    original: readFile(context, id, "pdf"),
    envelope,
    address: publicAddress(`/verificar/${envelope.verificationCode}`),
    drawings,
    isHidden,
  });
  // Keep the first file, in case two requests made one at the same time.
  if (!isSealed()) keepFile(context, id, "signed.pdf", content);
}

// --- Public check of a document by its code

rule(method.verify, async ({ codigo = "" }, { store, orgs }) => {
  // Accepts the code however it is typed: "abcd efgh jkmn" becomes "ABCD-EFGH-JKMN", the form that
  // `makeCode` stores. The lookahead prevents a hyphen after the last group.
  const wanted = codigo
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "")
    .replace(/(.{4})(?=.)/g, "$1-");
  // Twelve characters and two hyphens make 14. Any other length skips the search and ends in the
  // same answer as an unknown code.
  for (const org of wanted.length === 14 ? orgs.iterate() : []) {
    // The visitor belongs to no company, so each one is searched in a context of its own until the
    // code is found.
    const context = new Context(store, { orgId: org.id! });
    const [envelope] = envelopes(context).list({ match: { verificationCode: wanted } });
    if (!envelope) continue;
    // Has to come before the answer, or `signedHash` would be empty for a completed document that
    // is not sealed yet.
    await demandSeal(context, envelope);
    return {
      companyName: companyName(org),
      companyLogo: org.logoLink,
      title: envelope.title,
      status: current(envelope).status,
      verificationCode: envelope.verificationCode,
      hash: envelope.hash,
      signedHash: hasFile(context, envelope.id!, "signed.pdf")
        ? digest(readFile(context, envelope.id!, "signed.pdf"))
        : "",
      createdAt: envelope.createdAt,
      completedAt: envelope.completedAt,
      signers: envelope.signers?.map(shownSigner),
    };
  }
  throw notFound("Nenhum documento tem este código. Confira as letras e os números.");
});
