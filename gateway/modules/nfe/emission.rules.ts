/** Issuing, cancelling, copying and printing notes of one's own. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfceService, NfeService, type EmitirNfeRequestJson, type NfeEmissaoJson } from "#schema/nfe/service_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { toCents } from "../../../src/core/money/money.ts";
import type { OwnNote } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { recipientKey } from "../../../src/modules/nfe/shared/recipient.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { pick } from "../../core/pick.ts";
import { sefaz } from "./shared/authority.ts";
import { cancelNote, isTooLate } from "./shared/cancellation.ts";
import { followUp, issueNote, refreshed } from "./shared/emission.ts";
import { xmlOf } from "./shared/noteXml.ts";
import { besideExits } from "./exitsBefore.ts";
import { priced } from "./items.ts";
import { typedMembers } from "./typedMembers.ts";
import { ordersOf } from "./shared/noteSales.ts";
import { makeNote, mayChange, noteOf, notes } from "./shared/notes.ts";
import { returnAll } from "./shared/returns.ts";

const draftOf = (
  context: Context,
  { tipoAmbiente: _environment, volumes, duplicatas, referencias, ...nota }: NfeEmissaoJson,
): NfeJson => ({
  ...nota,
  volumes,
  duplicatas,
  referencias,
  produtos: nota.produtos?.map((item) => priced(context, item, nota)),
});

/**
 * A copy as a new draft, without the authority's answers and the sales of the original. It moves its own goods, unless it also replaces consumer
 * notes.
 */
function copyOf(note: NfeJson): NfeJson {
  const fresh = <T extends { id?: string }>(rows: T[] = []): T[] => rows.map((row) => ({ ...row, id: "" }));
  return {
    ...pick(note, typedMembers),
    ...(note.reimpressao && { reimpressao: true }),
    dataHoraSaida: undefined,
    pagAntecipadoRefs: undefined,
    produtos: fresh(note.produtos).map((item) => ({ ...item, vendaItemId: "" })),
    volumes: fresh(note.volumes),
    referencias: fresh(note.referencias),
    pagamentos: fresh(note.pagamentos),
  };
}

/** Creates a note once for each idempotency key; a repeated call gets the first one. */
function madeOnce(context: Context, tipo: OwnNote, draft: NfeJson, key = ""): NfeJson {
  if (!key) return makeNote(context, tipo, draft);
  const origin = `emissao:${key}`;
  return context.transaction(() => {
    const known = notes(context).first({
      match: { tipo },
      conditions: [{ fieldName: "origens", operator: "IN", value: `'${origin.replaceAll("'", "")}'` }],
    });
    return known ?? makeNote(context, tipo, { ...draft, origens: [origin.replaceAll("'", "")] });
  });
}

/** Adds `xmlAutorizacao`, by which the page knows whether it has to fetch the XML again. */
const withXml = (context: Context, note: NfeJson): NfeJson => ({ ...note, xmlAutorizacao: xmlOf(context, note) });

/** Refuses to send a note that has changed since it was shown. */
function demandSeenNote(
  context: Context,
  stored: NfeJson,
  { totalVisto, destinatarioVisto }: Pick<EmitirNfeRequestJson, "totalVisto" | "destinatarioVisto">,
): void {
  if (!mayChange(stored)) return;
  const { pessoa } = stored;
  const present = totalVisto === undefined ? undefined : refreshed(context, stored.id!);
  const total = present?.total;
  const { endEndereco, endNumero, endCidade, endUf } = present?.pessoa ?? {};
  const hasMoved = present && (endEndereco !== pessoa?.endEndereco || endNumero !== pessoa?.endNumero);
  const now = [
    ...(destinatarioVisto !== undefined && destinatarioVisto !== recipientKey(pessoa)
      ? [pessoa?.nome ? `é para ${pessoa.nome}` : "não tem destinatário"]
      : []),
    ...(toCents(totalVisto) === toCents(total)
      ? []
      : [`soma ${formataDinheiro(total)}, e não ${formataDinheiro(totalVisto)}`]),
    ...(hasMoved ? [`vai para o novo endereço: ${endEndereco}, ${endNumero}, ${endCidade}/${endUf}`] : []),
  ];
  if (now.length)
    throw new Refusal(
      409,
      "CHANGED_MEANWHILE",
      `A nota mudou enquanto estava aberta: agora ${now.join(" e ")}. Confira-a e autorize de novo.`,
    );
}

/**
 * Asks for more than the right to issue notes of sales before one that somebody has typed: its goods leave the stock at any
 * price, and no till gets the money.
 */
function demandSaleBehind(context: Context, tipo: OwnNote, note: NfeJson): void {
  const permission = `fiscal.${tipo}.altera`;
  if (!ordersOf(note).length && !context.canKey(permission))
    throw forbidden("Esta nota não tem uma venda. Registre a venda, e emita a nota a partir dela.", permission);
}

function serve(tipo: OwnNote, { method }: typeof NfeService | typeof NfceService): void {
  rule(method.emitir, async ({ id, nota, idempotencyKey, sameGoods, ...seen }, context) => {
    // The path requires an id, but a note sent as a whole has none yet.
    const draft = nota && draftOf(context, nota);
    demandSaleBehind(context, tipo, draft ?? noteOf(context, id, tipo));
    const stored = draft ? madeOnce(context, tipo, draft, idempotencyKey) : noteOf(context, id, tipo);
    demandSeenNote(context, stored, seen);
    // Other programs, which show no note before, can't answer either.
    if (seen.totalVisto !== undefined) besideExits(context, noteOf(context, stored.id, tipo), sameGoods);
    return { nfe: withXml(context, await issueNote(context, stored.id!)) };
  });
  rule(method.cancelar, async ({ id, motivoCancelamento }, context) => {
    noteOf(context, id, tipo);
    return { nfe: await cancelNote(context, id!, motivoCancelamento) };
  });
  rule(method.cancelaOuGeraDevolucao, async ({ id, motivo }, context) => {
    const note = noteOf(context, id, tipo);
    return { nfe: isTooLate(note) ? returnAll(context, note) : await cancelNote(context, id!, motivo) };
  });
  rule(method.consultaProtocoloByChave, async ({ id }, context) => {
    const note = noteOf(context, id, tipo);
    if (!note.chave) throw invalid("A nota ainda não foi enviada.");
    try {
      return { nfe: withXml(context, await followUp(context, id!)) };
    } catch (error) {
      if (error instanceof NoAnswer) throw invalid("A SEFAZ não respondeu. Tente novamente em alguns instantes.");
      throw error;
    }
  });
  rule(method.duplica, ({ id }, context) => ({ nfe: makeNote(context, tipo, copyOf(noteOf(context, id, tipo))) }));
}

serve("nfe", NfeService);
serve("nfce", NfceService);

async function isOnline(context: Context): Promise<boolean> {
  try {
    await sefaz.find(context, "status");
    return true;
  } catch (error) {
    if (error instanceof NoAnswer) return false;
    throw error;
  }
}

rule(NfeService.method.getWsStatus, async (_request, context) => ({ online: await isOnline(context) }));
