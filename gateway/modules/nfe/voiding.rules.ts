/** Voids unused numbers of notes at the authority, once. */
import {
  InutilizacaoSchema,
  InutilizacaoService,
  type InutilizacaoJson,
  type NumerosFaltantesJson,
} from "#schema/inutilizacao/inutilizacao_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { isOwnNote, noteKind, noteKinds, ownNotes, type OwnNote } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { defineDispatch } from "../../core/dispatch.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { proofSigner, signerOf } from "../settings/shared/installedCertificate.ts";
import { sefaz, type AuthorityRequest, type Verdict } from "./shared/authority.ts";
import { rejection } from "./shared/anyDocument.ts";
import { demandReason } from "./shared/cancellation.ts";
import { forgetUnused, partsOf, unusedNumbers } from "./shared/emission.ts";
import { voidingXml } from "./eventXml.ts";
import { issuerOf } from "./shared/issuer.ts";
import { keepNote, labelOf, noteEvent, notes } from "./shared/notes.ts";
import { comingNumber, numbersElsewhere, takenElsewhere } from "./shared/numbers.ts";
import { tellOrders } from "./shared/orders.ts";
import { keepXml, voidingKey } from "./shared/xmlFiles.ts";

const { method } = InutilizacaoService;
const voidings = (context: Context) => context.records(InutilizacaoSchema);

/**
 * The most numbers in one range, both ends counted: 1 to 1000 differ by 999 and pass, 1 to 1001
 * are refused.
 */
const MOST = 1000;
const DONE = "AUTORIZADA";
/** States in which the authority has the note, or may still get it. */
const used = ["AUTORIZADA", "CANCELADA", "DENEGADA", "PENDENTE"];

/**
 * Checks the range and returns it with its end filled in: without a last number, the first one is
 * voided alone. Later steps rely on this, since they compare and count with numeroFinal and would
 * take a 0 for an empty range.
 */
function checked(record: InutilizacaoJson = {}): InutilizacaoJson {
  const { modelo = "", numeroInicial = 0, numeroFinal = 0 } = record;
  if (!isOwnNote(modelo)) throw invalid("Escolha NF-e ou NFC-e.", "inutilizacao.modelo");
  if (numeroInicial < 1) throw invalid("Informe o primeiro número.", "inutilizacao.numeroInicial");
  const last = numeroFinal || numeroInicial;
  if (last < numeroInicial) throw invalid("O último número vem antes do primeiro.", "inutilizacao.numeroFinal");
  if (last - numeroInicial >= MOST)
    throw invalid("Inutilize até 1.000 números de cada vez.", "inutilizacao.numeroFinal");
  return { ...record, numeroFinal: last };
}

/** Refuses changes while the authority's answer is missing: it may have voided the sent numbers. */
function demandOpen({ situacao }: InutilizacaoJson): void {
  if (situacao === DONE) throw invalid("A SEFAZ já homologou esta inutilização, e ela não muda mais.");
  if (situacao === "PENDENTE")
    throw invalid(
      "A SEFAZ ainda não respondeu a esta inutilização. Envie de novo para saber: nada é inutilizado duas vezes.",
    );
}

// The state is set after the spread, so a client cannot create a record that already counts as
// sent or authorized.
rule(method.create, ({ inutilizacao = {} }, context) => {
  const own = keepReadOnly(InutilizacaoSchema, inutilizacao as JsonObject, undefined) as InutilizacaoJson;
  return { inutilizacao: voidings(context).create({ ...checked(own), situacao: "DIGITADA" }) };
});

// The check runs on the stored record merged with the change. Even if only one end of the range is
// sent, both ends are compared.
rule(method.update, ({ id = "", inutilizacao = {}, updateMask }, context) => {
  const stored = voidings(context).get(id || inutilizacao.id || "");
  demandOpen(stored);
  return {
    inutilizacao: voidings(context).update(
      stored.id!,
      checked(changed(InutilizacaoSchema, stored, inutilizacao, updateMask)),
    ),
  };
});

// A record that is waiting or authorized has to stay: the first is needed to ask for the answer
// again, the second proves what was voided.
rule(method.delete, (request, context, generic) => {
  demandOpen(voidings(context).get(request.id!));
  return generic(request);
});

/**
 * Both ends belong to the range. The record's `modelo` is what notes store as `tipo`.
 */
const notesWithin = (
  context: Context,
  { modelo: tipo, serie, numeroInicial, numeroFinal }: InutilizacaoJson,
): NfeJson[] =>
  notes(context).list({
    match: { tipo, serie },
    conditions: [
      { fieldName: "numero", operator: "GTE", value: String(numeroInicial) },
      { fieldName: "numero", operator: "LTE", value: String(numeroFinal) },
    ],
  });

/**
 * Refuses a range for three reasons: a note in it was used, another voiding of it still waits, or
 * it reaches numbers not given out yet. Notes in other states, such as rejected ones, do not stand
 * in the way; `done` marks them as voided later.
 */
function demandUnused(context: Context, record: InutilizacaoJson): void {
  const { modelo, serie = 0, numeroFinal = 0 } = record;
  const note = notesWithin(context, record).find(({ situacao = "" }) => used.includes(situacao));
  if (note)
    throw invalid(`A ${labelOf(note)} está ${note.situacao}: o número dela foi usado.`, "inutilizacao.numeroInicial");
  const waiting = voidings(context).list({ match: { modelo, serie, situacao: "PENDENTE" } });
  // Two ranges overlap if each begins no later than the other ends: 5 to 9 and 8 to 12 do, as 8 <=
  // 9 and 5 <= 12. The record itself is left out.
  if (
    waiting.some(
      (other) =>
        other.id !== record.id && other.numeroInicial! <= numeroFinal && record.numeroInicial! <= other.numeroFinal!,
    )
  ) {
    throw invalid(
      "Outra inutilização destes números ainda espera a resposta da SEFAZ. Envie aquela de novo antes.",
      "inutilizacao.numeroInicial",
    );
  }
  // If the next note gets 13, a range of 10 to 12 passes and 10 to 13 is refused; otherwise that
  // note would take a voided number.
  const next = comingNumber(context, modelo as OwnNote, serie);
  if (numeroFinal >= next)
    throw invalid(
      `O número ${next} ainda vai ser usado pela próxima nota. Inutilize só os que ficaram para trás.`,
      "inutilizacao.numeroFinal",
    );
}

/**
 * Carries an authorization into everything that knows these numbers: notes in the range and their
 * orders, the list of unused numbers and the kept XML. The record itself turns to its final state
 * last, after which demandOpen refuses any change to it.
 */
function done(context: Context, record: InutilizacaoJson, verdict: Verdict): InutilizacaoJson {
  for (const note of notesWithin(context, record)) {
    const event = noteEvent(context, "INUTILIZACAO", "Número inutilizado", {
      protocolo: verdict.protocol,
      dataHoraEvento: verdict.at,
    });
    tellOrders(
      context,
      keepNote(
        context,
        { ...note, situacao: "INUTILIZADA", eventos: [...(note.eventos ?? []), event] },
        { version: true },
      ),
    );
  }
  // This list covers the whole company, so model, series and number all have to match before a key
  // is dropped.
  for (const key of unusedNumbers(context)) {
    const { model, serie, number } = partsOf(key);
    if (
      model === noteKind(record.modelo).model &&
      serie === record.serie &&
      number >= record.numeroInicial! &&
      number <= record.numeroFinal!
    )
      forgetUnused(context, key);
  }
  // Without a signer no XML is kept, but the voiding is still recorded: the authority has already
  // carried it out.
  const signer = proofSigner(context);
  if (signer)
    keepXml(
      context.store,
      context.orgId,
      "voided",
      voidingKey(record.id!, verdict.at),
      voidingXml(record, issuerOf(context), verdict, signer),
    );
  return voidings(context).update(record.id!, {
    ...record,
    situacao: DONE,
    protocolo: verdict.protocol,
    dataHoraAutorizacao: verdict.at,
    rejeicoes: [],
  });
}

/** Rejections because another system has used or voided a number, so that it is not missing. */
const takenCodes = new Set(["241", "256"]);

/**
 * Records in these states keep their range, as the authority has it or may have it. Rejected ones
 * are not among them and can be corrected and sent again.
 */
const isSent = ({ situacao }: InutilizacaoJson): boolean => situacao === DONE || situacao === "PENDENTE";

const dispatch = defineDispatch<InutilizacaoJson, AuthorityRequest, Verdict>({
  name: "gateway.NfeVoiding",
  counterpart: () => sefaz,
  find: (context, id) => voidings(context).get(id),
  isPending: ({ situacao }) => situacao === "PENDENTE",
  // A record already sent is returned untouched, so that a repeated call asks about the same
  // range. Otherwise it becomes pending here, and the spread keeps its old rejections, which
  // withoutAnswer needs to find the way back.
  start(context, id) {
    const record = voidings(context).get(id);
    return isSent(record) ? record : voidings(context).update(id, { ...record, situacao: "PENDENTE" });
  },
  // A changed range is new work, with a key of its own.
  idempotencyKeyOf: ({ id, modelo, serie = 0, numeroInicial = 0, numeroFinal = 0 }) =>
    `inutiliza ${id} ${modelo} ${serie} ${numeroInicial}-${numeroFinal}`,
  // The state is the first two characters of the issuer's city code.
  requestOf(context, { modelo, serie = 0, numeroInicial = 0, numeroFinal = 0, justificativa = "" }) {
    const { cnpj: issuer, cidadeCodigo } = issuerOf(context);
    const range = { issuer, model: noteKind(modelo).model, series: serie, from: numeroInicial, to: numeroFinal };
    return { kind: "void", ...range, state: cidadeCodigo.slice(0, 2), reason: justificativa };
  },
  // An answer completes the voiding; a refusal stores its reason and opens the record for
  // correction.
  settle(context, record, { answer, refused }) {
    if (answer) return done(context, record, answer);
    const { id = "", modelo = "", serie = 0, numeroInicial = 0, numeroFinal } = record;
    // Only a range of one number shows which number was taken. For 5 to 9 the refusal does not say
    // which of the five it means, so none is noted.
    if (takenCodes.has(refused.code) && numeroInicial === numeroFinal)
      takenElsewhere(context, modelo, serie, numeroInicial);
    const rejeicoes = [rejection(refused.code, `Rejeicao ${refused.code}: ${refused.text}`)];
    return voidings(context).update(id, { ...record, situacao: "REJEITADA", rejeicoes });
  },
  // Nothing was sent: the numbers can be changed again.
  withoutAnswer(context, record, isUnseen) {
    // Goes back to the state before sending: rejected if earlier refusals are still on the record,
    // else a draft. If the request may have been seen, the record stays pending.
    const situacao = record.rejeicoes?.length ? "REJEITADA" : "DIGITADA";
    return isUnseen ? voidings(context).update(record.id!, { ...record, situacao }) : record;
  },
});

export const { settleAll: settleVoidings } = dispatch;

/** The range to void, as typed. Nothing is stored if it cannot be voided. */
const typed = (context: Context, sent: InutilizacaoJson): InutilizacaoJson =>
  context.transaction(() => {
    // What was sent before wins over what is sent now: a pending or authorized record comes back
    // as stored, and new values in the request are ignored.
    const stored = sent.id ? voidings(context).get(sent.id) : undefined;
    if (stored && isSent(stored)) return stored;
    // Check the certificate before the authority is called.
    signerOf(context);
    // Fields in the request replace stored ones, and those left out keep their stored value.
    const { modelo, serie = 0, numeroInicial, numeroFinal, justificativa } = { ...stored, ...sent };
    const reason = demandReason(justificativa, "inutilizacao.justificativa");
    const next = {
      ...checked({ ...stored, modelo, serie, numeroInicial, numeroFinal, justificativa: reason }),
      situacao: stored?.situacao || "DIGITADA",
    };
    // Runs before anything is written, so a refused range leaves neither a new record nor a
    // changed one.
    demandUnused(context, next);
    return stored ? voidings(context).update(stored.id!, next) : voidings(context).create(next);
  });

/**
 * Stores the range, then has it sent under that record's id. A record still pending after this is
 * reported as an error, yet it stays stored, so sending again continues with it.
 */
async function send(context: Context, sent: InutilizacaoJson): Promise<InutilizacaoJson> {
  const record = await dispatch.issue(context, typed(context, sent).id!);
  if (record.situacao === DONE || record.situacao === "REJEITADA") return record;
  throw invalid("A SEFAZ não respondeu. Envie de novo em alguns instantes: nada é inutilizado duas vezes.");
}

rule(method.envia, async ({ inutilizacao = {} }, context) => ({ inutilizacao: await send(context, inutilizacao) }));

// --- Missing numbers

/** Gaps in the numbers of a series, without those used elsewhere; numbers of abandoned rejected notes count as gaps. */
function gapsOf(context: Context, modelo: OwnNote, serie: number): NumerosFaltantesJson[] {
  // Distinct positive numbers found in the given field of this series' notes, in all states unless
  // some are named.
  const numbers = (situacao?: string[], fieldName = "numero") =>
    [
      ...context
        .records(NfeSchema)
        .countValues({ fieldName }, { match: { tipo: modelo, serie, ...(situacao && { situacao }) } })
        .keys(),
    ]
      .map(Number)
      .filter((number) => number > 0);
  // Numbers of consumer notes that were reissued offline with another one, and which the authority has never seen.
  const unseen = new Set(
    unusedNumbers(context)
      .map(partsOf)
      .filter((parts) => parts.model === noteKinds[modelo].model && parts.serie === serie)
      .map(({ number }) => number),
  );
  // Numbers that notes issued offline have replaced count as taken, except those known to be
  // unseen by the authority: these remain gaps that can be voided.
  const leftBehind = numbers(undefined, "contingenciaNfeNumeroVinculada").filter((number) => !unseen.has(number));
  // Writes each range out as single numbers, 5 to 7 as 5, 6, 7. Pending ones count too, so that
  // their numbers are not offered for voiding a second time.
  const voided = voidings(context)
    .list({ match: { modelo, serie, situacao: [DONE, "PENDENTE"] } })
    .flatMap(({ numeroInicial = 0, numeroFinal = 0 }) =>
      Array.from({ length: numeroFinal - numeroInicial + 1 }, (_, index) => numeroInicial + index),
    );
  const all = [...numbers(), ...unseen].toSorted((a, b) => a - b);
  // Without any numbers this gives 1 and 0, and the steps below then find no gap.
  const [first, last] = [all[0] ?? 1, all.at(-1) ?? 0];
  const taken = [
    ...new Set([
      ...numbers([...used, "INUTILIZADA"]),
      ...leftBehind,
      ...voided,
      ...numbersElsewhere(context, modelo, serie),
    ]),
  ]
    .filter((number) => number >= first && number <= last)
    .toSorted((a, b) => a - b);
  // Each taken number closes the gap since the one before it, and `last + 1` closes the final one.
  // With numbers from 1 to 7 and 1, 2 and 5 taken, this gives 3 to 4 and 6 to 7.
  return [...taken, last + 1].flatMap((number, index) => {
    const numeroInicial = (taken[index - 1] ?? first - 1) + 1;
    return numeroInicial < number ? { modelo, serie, numeroInicial, numeroFinal: number - 1 } : [];
  });
}

rule(method.listNumerosFaltantes, (_request, context) => ({
  faltantes: ownNotes.flatMap((modelo) => {
    // Series come from the stored notes, so one without notes is not listed. The keys become
    // numbers before sorting, which puts series 10 after 2.
    const series = context.records(NfeSchema).countValues({ fieldName: "serie" }, { match: { tipo: modelo } });
    return [...series.keys()]
      .map(Number)
      .toSorted((a, b) => a - b)
      .flatMap((serie) => gapsOf(context, modelo, serie));
  }),
}));
