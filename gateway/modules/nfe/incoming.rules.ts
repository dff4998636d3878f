/** Notes from suppliers: downloading, accepting or refusing them, and reporting that to the authority. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfceService, NfeEntradaService, NfeService } from "#schema/nfe/service_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { addCents, toCents } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { noteKinds, type OwnNote } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { quietly } from "../../core/dispatch.ts";
import { invalid, naming, Refusal, rejected } from "../../core/errors.ts";
import { noteRest } from "../../core/once.ts";
import { inPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { xmlsIn } from "../../core/zip.ts";
import { everyMinute } from "../../core/starting.ts";
import { acceptNote, CONFIRMATION, undoAcceptance } from "./shared/acceptance.ts";
import { EVENT, sefaz, waitingNotes } from "./shared/authority.ts";
import { recipientXml } from "./eventXml.ts";
import { demandReason } from "./shared/cancellation.ts";
import { bringBackXml, fetchByKey, receiveNote } from "./shared/incoming.ts";
import { demandGenuine } from "./shared/genuine.ts";
import { issuerOf } from "./shared/issuer.ts";
import { cancelledByIssuer } from "./shared/issuerCancelled.ts";
import { keepNote, labelOf, noteEvent, noteOf, notes, tellAccountant } from "./shared/notes.ts";
import { isCalledBy, proofSigner, signerOf } from "../settings/shared/installedCertificate.ts";
import { tellUnproven } from "../titles/shared/unproven.ts";
import { withRegisters } from "./imported.ts";
import { readNote } from "./reading.ts";
import { keepXml } from "./shared/xmlFiles.ts";

const { method } = NfeEntradaService;

/**
 * Builds the refusal without throwing it, so that the caller decides when it applies.
 */
const silent = () => invalid("A SEFAZ não respondeu. Tente novamente em alguns instantes.");

/** Calls the authority, with a clear message if it does not answer. */
async function asking<Answer>(step: () => Promise<Answer>): Promise<Answer> {
  try {
    // The await is needed here: a promise returned without it would reject outside this try, and
    // the missing answer would reach the user untranslated. Other errors pass through as they are.
    return await step();
  } catch (error) {
    throw error instanceof NoAnswer ? silent() : error;
  }
}

// --- Receiving notes

rule(method.consultaNotas, async (_request, context) => {
  // The result is dropped: the call serves as a check of the company's certificate before the
  // authority is asked for anything.
  signerOf(context);
  await asking(() => sefaz.find(context, "status"));
  let novas = 0;
  // Keys whose XML can't be fetched are skipped, and a note that is stored already isn't counted.
  // A second call right after the first thus reports 0.
  for (const chave of waitingNotes(context, issuerOf(context).cnpj)) {
    const xml = fetchByKey(context, chave);
    if (xml && receiveNote(context, xml).isNew) novas++;
  }
  return { novas };
});

// Checks the key, then looks among the stored notes, and asks the authority last: a known note is
// returned even while the authority is silent. If no XML is found, the answer is empty and no
// error.
rule(method.importaPelaChave, async ({ chave = "" }, context) => {
  const key = cleanKey(chave);
  if (!isValidAccessKey(key)) throw invalid("A chave de acesso não confere. Verifique os 44 caracteres.", "chave");
  const known = notes(context).first({ match: { tipo: "nfeentrada", chave: key } });
  if (known) return { nfe: known };
  signerOf(context);
  await asking(() => sefaz.find(context, "status"));
  const xml = fetchByKey(context, key);
  return xml ? { nfe: receiveNote(context, xml).note } : {};
});

const NOTE = { root: "NFe", part: "infNFe", protocol: "nfeProc.protNFe" };

/** The supplier's note as it was authorised: whoever imports it could otherwise write himself what the company owes, and to whom. */
function genuineOf(context: Context, xml: string): string {
  const { chave = "" } = readNote(xml).note;
  // Nothing is taken from the file of a note that is there already.
  if (notes(context).exists({ match: { tipo: "nfeentrada", chave } })) return xml;
  // A file that fails the proof is replaced with the XML fetched for the same key, if there is
  // one. Otherwise the first error goes to the user, which says what is wrong with his file.
  try {
    demandGenuine(xml, NOTE);
    return xml;
  } catch (error) {
    const known = fetchByKey(context, chave);
    if (known) return known;
    throw error;
  }
}

/** Imports a note that the company issued with another system: for its history only, without moving stock or using numbers. */
function takeOwn(context: Context, tipo: OwnNote, xml: string): NfeJson {
  // All checks come before the transaction. Inside it a note with the same key is returned as it
  // is, so a repeated import neither writes the XML again nor tells the accountant twice. The flag
  // estoquePeloPedido is what later lets withRegisters create a sale.
  const { note, issuer, recipient, model } = readNote(xml);
  if (onlyCpfCnpj(issuer.cpfCnpj) !== issuerOf(context).cnpj)
    throw invalid("Esta nota não foi emitida pela empresa. Notas de fornecedores entram em NF-e de entrada.");
  if (model !== noteKinds[tipo].model) throw invalid("Esta nota é de outro modelo. Importe-a na tela dela.");
  demandGenuine(xml, NOTE);
  return context.transaction(() => {
    const known = notes(context).first({ match: { tipo, chave: note.chave } });
    if (known) return known;
    keepXml(context.store, context.orgId, "authorised", note.chave!, xml);
    const taken = { ...note, tipo, situacao: "AUTORIZADA", pessoa: recipient, estoquePeloPedido: true } as const;
    tellAccountant(context, {}, taken);
    return notes(context).create(taken);
  });
}

const files = [
  ["nfe", NfeService],
  ["nfce", NfceService],
  ["nfeentrada", NfeEntradaService],
] as const;
for (const [tipo, service] of files) {
  rule(service.method.importaXml, async ({ file = "", extensao, ...wanted }, context) => {
    const xmls = xmlsIn(file, extensao);
    if (!xmls.length) throw invalid("O arquivo não traz nenhum XML.", "file");
    // Note, people, products and sale of one XML share a transaction, so a refused sale doesn't
    // leave its note behind without them.
    const take = (xml: string) =>
      context.transaction(() =>
        withRegisters(
          context,
          tipo === "nfeentrada"
            ? receiveNote(context, genuineOf(context, xml), { createsPerson: wanted.importaCliente ?? false }).note
            : takeOwn(context, tipo, xml),
          wanted,
        ),
      );
    const nfe: NfeJson[] = [];
    // Refund the rate limit: importing known notes again costs little.
    noteRest("again");
    // Notes are collected by pushing, as the portions return nothing here. An XML with a name of
    // its own, as in an archive, has that name put to its errors.
    await inPortions(xmls, ({ name, xml }) => void nfe.push(name ? naming(name, () => take(xml)) : take(xml)));
    return { nfe };
  });
}

// --- Queries and reports to the authority

/** Queries the state of a supplier's note, and stores if he has cancelled it. */
async function lookUp(context: Context, id: string): Promise<{ text: string; isKnown: boolean; isCancelled: boolean }> {
  const { chave = "" } = noteOf(context, id, "nfeentrada");
  // Under "217" the key counts as unknown. After other refusals the note is still taken as known,
  // since they say nothing against its existence.
  const { answer, refused } = await sefaz.ask(context, `consulta ${chave}`, { kind: "query", key: chave });
  if (!answer) return { text: refused.text, isKnown: refused.code !== "217", isCancelled: false };
  const isCancelled = answer.cstat === "101";
  if (isCancelled) cancelledByIssuer(context, id);
  return { text: `${answer.text}.`, isKnown: true, isCancelled };
}

rule(method.consultaSituacao, async ({ id = "" }, context) => {
  const { text, isKnown, isCancelled } = await asking(() => lookUp(context, id));
  // Read after the query, because a cancellation found by lookUp may have changed the note
  // meanwhile.
  const note = notes(context).get(id);
  if (isKnown && !note.entradaSemXml) bringBackXml(context, note);
  const more =
    isCancelled && note.situacao === "ACEITA"
      ? " A nota já foi aceita: desfaça o aceite se a mercadoria não ficou."
      : "";
  return { consultado: isKnown, cancelada: isCancelled, mensagem: `${text}${more}` };
});

/** Gets the protocol of a note that was typed or read from a picture. */
rule(method.consultaProtocoloByChave, async ({ id }, context) => {
  const { chave = "" } = noteOf(context, id, "nfeentrada");
  if (!chave) throw invalid("A nota não tem chave de acesso.", "chave");
  const { answer, refused } = await asking(() =>
    sefaz.ask(context, `consulta ${chave}`, { kind: "query", key: chave }),
  );
  if (!answer) throw rejected(refused.code, refused.text);
  // Read again after the wait for the authority, so that changes by others in the meantime aren't
  // overwritten. The note is stored only if its protocol differs.
  const note = notes(context).get(id!);
  if (!note.entradaSemXml) bringBackXml(context, note);
  const { protocol: protocolo, at: dataHoraAutorizacao } = answer;
  return {
    nfe: note.protocolo === protocolo ? note : keepNote(context, { ...note, protocolo, dataHoraAutorizacao }),
  };
});

/**
 * Events that the issuer reports are left out. The Record below demands a text for each remaining
 * one, so a new event without a text fails the type check.
 */
type EventName = Exclude<keyof typeof EVENT, "cancel" | "substitute" | "correct">;
const eventTexts: Record<EventName, string> = {
  confirm: "Confirmação da Operação",
  know: "Ciência da Operação",
  unknown: "Desconhecimento da Operação",
  notCarriedOut: "Operação não Realizada",
};

const conclusions: string[] = [EVENT.confirm, EVENT.unknown, EVENT.notCarriedOut];

/** Refuses to report the same conclusion again: the authority accepts each only once, and the latest counts, which would then stay the other one. */
function demandLastWord({ eventos = [] }: NfeJson, type: string): void {
  // After "unknown" and then "confirm", another "unknown" is refused: it was said before and isn't
  // the latest. Repeating the latest one passes, and tell finds it noted already.
  const said = eventos.filter(({ codigo = "" }) => conclusions.includes(codigo));
  const last = said.at(-1);
  if (last && last.codigo !== type && said.some(({ codigo }) => codigo === type))
    throw invalid(
      `A SEFAZ aceita cada manifestação uma só vez por nota, e a última foi "${last.descricao}". Ela não pode mais ser trocada.`,
    );
}

/** Reports an event to the authority, once; after a lost answer it queries the result. */
async function tell(context: Context, id: string | undefined, name: EventName, reason = ""): Promise<NfeJson> {
  // Checks the last word, asks the authority, then notes the event. The request is keyed by event
  // and access key, so different events of a note don't share an answer.
  const before = noteOf(context, id, "nfeentrada");
  const { chave = "" } = before;
  const type = EVENT[name];
  demandLastWord(before, type);
  const { answer, refused } = await sefaz.askOnce(context, `${type} ${chave}`, () => {
    signerOf(context);
    return { kind: "event", type, key: chave, reason, author: issuerOf(context).cnpj };
  });
  if (refused) throw rejected(refused.code, refused.text);
  const { protocol, at } = answer;
  return context.transaction(() => {
    // Read anew inside the transaction: somebody may have changed the note while the authority was
    // answering, and a repeated call may have noted the same event, which must not appear twice.
    const note = notes(context).get(id!);
    if (note.eventos?.some(({ codigo }) => codigo === type)) return note;
    // Without a signer no XML of the event is kept, yet the event itself is noted all the same.
    const signer = proofSigner(context);
    if (signer) {
      const told = recipientXml(
        chave,
        { type, text: eventTexts[name], reason },
        issuerOf(context).cnpj,
        answer,
        signer,
      );
      keepXml(context.store, context.orgId, "told", `${chave}-${type}`, told);
    }
    const eventos = [
      ...(note.eventos ?? []),
      noteEvent(context, type, eventTexts[name], { protocolo: protocol, dataHoraEvento: at }),
    ];
    return keepNote(context, { ...note, eventos });
  });
}

rule(method.confirmaOperacao, async ({ id }, context) => {
  // The authority takes each word once: a confirmation would overrule for good that somebody does not know the purchase.
  const { situacao } = noteOf(context, id, "nfeentrada");
  if (situacao === "MANIFESTADA" || situacao === "REJEITADA") throw invalid(`A nota está ${situacao}.`);
  return { nfe: await asking(() => tell(context, id, "confirm")) };
});
rule(method.cienciaOperacao, async ({ id }, context) => ({ nfe: await asking(() => tell(context, id, "know")) }));

function settle(context: Context, note: NfeJson, situacao: string, entradaMotivoRejeicao: string): NfeJson {
  // An accepted note has stock and payables, so its acceptance must be undone first.
  if (note.situacao === "ACEITA")
    throw invalid(
      "Outra pessoa aceitou a nota enquanto a SEFAZ respondia. Desfaça o aceite se a mercadoria não ficou.",
    );
  return keepNote(
    context,
    { ...note, situacao, entradaMotivoRejeicao, entradaDataHoraAceiteRejeicao: new Date().toISOString() },
    { version: true },
  );
}

/**
 * Stops most cases before the authority hears of them. The state can still change during the wait,
 * which is why settle looks at it once more.
 */
function demandPending(context: Context, id: string | undefined): void {
  const { situacao } = noteOf(context, id, "nfeentrada");
  if (situacao !== "PENDENTE") throw invalid(`A nota está ${situacao}.`);
}

rule(method.desconheceOperacao, async ({ id }, context) => {
  demandPending(context, id);
  return { nfe: settle(context, await asking(() => tell(context, id, "unknown")), "MANIFESTADA", "") };
});
rule(method.operacaoNaoRealizada, async ({ id, motivo }, context) => {
  demandPending(context, id);
  const reason = demandReason(motivo);
  return {
    nfe: settle(context, await asking(() => tell(context, id, "notCarriedOut", reason)), "MANIFESTADA", reason),
  };
});
rule(method.rejeitar, async ({ id, motivo, desconhecimento, naoRealizada }, context) => {
  demandPending(context, id);
  // Exactly one of the two must be chosen: both or neither are equal and refused here, before
  // anything is reported.
  if (desconhecimento === naoRealizada) throw invalid("Selecione o tipo de evento a ser enviado ao SEFAZ.");
  const reason = demandReason(motivo);
  return {
    nfe: settle(
      context,
      await asking(() => tell(context, id, desconhecimento ? "unknown" : "notCarriedOut", reason)),
      "REJEITADA",
      reason,
    ),
  };
});

// --- Accepting notes

async function confirmLater(context: Context, id: string): Promise<void> {
  // Wait for the company's certificate.
  if (!isCalledBy(context, issuerOf(context).cnpj)) return;
  // Meanwhile the acceptance may have been undone.
  if (notes(context).find(id)?.situacao === "ACEITA") {
    try {
      await tell(context, id, "confirm");
    } catch (error) {
      // Without an answer the mark stays in the store, and the next minute tries again. A refusal
      // is final: it is noted, and the mark removed below. The mark also goes if the note is no
      // longer accepted.
      if (error instanceof NoAnswer) return;
      if (!(error instanceof Refusal)) throw error;
      context.transaction(() => refusedConfirmation(context, id, error));
    }
  }
  context.store.remove(CONFIRMATION, "", id);
}

/** Notes why the authority refused the confirmation; the goods stay in stock. */
function refusedConfirmation(context: Context, id: string, { message }: Refusal): void {
  if (message.includes("218")) return void cancelledByIssuer(context, id);
  const note = notes(context).get(id);
  const event = noteEvent(context, "CONFIRMACAO_RECUSADA", `A SEFAZ recusou a Confirmação da Operação: ${message}`);
  keepNote(context, { ...note, eventos: [...(note.eventos ?? []), event] });
}

/** Accepted notes that their suppliers can still cancel, and which are checked for that. */
const WATCHED = "gateway.NfeWatched";
const HOUR = 3_600_000;

function watch(context: Context, { id = "", chave, dataHoraAutorizacao, dataHoraEmissao }: NfeJson): void {
  // A date that can't be read gives NaN, for which the comparison is false, so such a note isn't
  // watched.
  const until = Date.parse(dataHoraAutorizacao ?? dataHoraEmissao ?? "") + noteKinds.nfe.cancelHours * HOUR;
  if (chave && until > Date.now())
    context.store.put(WATCHED, "", { id, data: { orgId: context.orgId, until, next: Date.now() + HOUR } });
}

/** Checks a note once an hour, and a last time after the deadline for cancelling. */
async function lookAfter(context: Context, id: string, until: number): Promise<void> {
  // Taken before the query: one that starts before the deadline and ends after it doesn't count as
  // the last.
  const isOver = Date.now() > until;
  try {
    const isStanding = notes(context).find(id)?.situacao === "ACEITA" && !(await lookUp(context, id)).isCancelled;
    if (!isStanding || isOver) return context.store.remove(WATCHED, "", id);
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error;
  }
  // An hour from now or the deadline, whichever is earlier, plus a minute. With the deadline in 30
  // minutes the next check is in 31, and finds it over. If the authority was silent after the
  // deadline, it is asked again a minute later.
  const next = Math.max(Date.now(), Math.min(Date.now() + HOUR, until)) + 60_000;
  context.store.put(WATCHED, "", { id, data: { orgId: context.orgId, until, next } });
}

/** A key that the authority doesn't know was typed by somebody, with the amounts. */
function tellTyped(context: Context, note: NfeJson): void {
  const amount = addCents((note.duplicatas ?? []).map(({ valor }) => toCents(valor)));
  const by = context.users.find(note.userId ?? "");
  if (by) tellUnproven(context, { what: labelOf(note), amount, supplier: note.pessoa?.nome, by });
}

rule(method.aceitar, async (request, context) => {
  const { situacao, chave } = noteOf(context, request.id, "nfeentrada");
  let [isSilent, isUnknown] = [false, false];
  if (situacao === "PENDENTE" && chave) {
    try {
      const { isCancelled, isKnown } = await lookUp(context, request.id!);
      isUnknown = !isKnown;
      // Thrown inside the try, but it is no missing answer, so the catch passes it on. Silence
      // doesn't prevent the acceptance.
      if (isCancelled) throw invalid("O fornecedor cancelou esta nota: ela não pode ser aceita.");
    } catch (error) {
      if (!(error instanceof NoAnswer)) throw error;
      isSilent = true;
    }
  }
  // The marks for confirming and watching are written together with the acceptance, so an accepted
  // note can't lose its confirmation if the process ends right afterwards.
  const nfe = context.transaction(() => {
    const accepted = acceptNote(context, request);
    if (request.emitirEventoConfirmacao)
      context.store.put(CONFIRMATION, "", { id: accepted.id!, data: { orgId: context.orgId } });
    watch(context, accepted);
    // What the supplier has signed stands for itself.
    if ((isUnknown || !accepted.chave) && accepted.entradaSemXml) tellTyped(context, accepted);
    return accepted;
  });
  // After a silent query the authority isn't tried again at once: the mark stays for the clock.
  // The note is read once more below, since the confirmation may have added an event.
  if (request.emitirEventoConfirmacao && !isSilent) await confirmLater(context, nfe.id!);
  return { nfe: notes(context).get(nfe.id!) };
});

everyMinute(async (store) => {
  for (const { id, data } of store.list(CONFIRMATION, ""))
    await quietly(() => confirmLater(new Context(store, { orgId: String(data.orgId) }), id));
  for (const { id, data } of store.list(WATCHED, ""))
    if (Number(data.next) <= Date.now())
      await quietly(() => lookAfter(new Context(store, { orgId: String(data.orgId) }), id, Number(data.until)));
});

rule(method.desfazAceite, ({ id }, context) => ({ nfe: undoAcceptance(context, id) }));
