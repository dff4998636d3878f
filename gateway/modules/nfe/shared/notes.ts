/** Fiscal notes for other areas. All changes of notes are calculated and stored here. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeEventoJson, type NfeJson, type NfePagamentoJson } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { noteKind, type OwnNote, type TipoDocumento } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId, type Records } from "../../../core/records.ts";
import { issuerOf } from "./issuer.ts";
import { tellMonth, tellMoved } from "../../tax/shared/changedBooks.ts";
import { onlyMoves } from "../../tax/shared/noSales.ts";
import { completed } from "../items.ts";
import { followingMove } from "../recipients.ts";
import { withTaxes } from "../taxes.ts";
import { withAmounts, withTotals } from "../totals.ts";

export const notes = (context: Context): Records<typeof NfeSchema> => context.records(NfeSchema);

/** States in which an outgoing note can still be changed, because the authority has not accepted it. */
const open = new Set(["DIGITADA", "INCONSISTENTE", "REJEITADA"]);

export const isIncoming = (note: NfeJson): boolean => noteKind(note.tipo).isIncoming;

export const mayChange = (note: NfeJson): boolean =>
  isIncoming(note) ? note.situacao === "PENDENTE" : open.has(note.situacao ?? "");

/** How users can remove a note that blocks another step. */
export const wayOut = ({ situacao, numero }: NfeJson): string =>
  situacao === "AUTORIZADA"
    ? "Cancele-a antes."
    : situacao === "PENDENTE"
      ? "Espere a resposta da SEFAZ."
      : numero
        ? "Autorize-a, ou inutilize o número dela."
        : "Exclua-a antes.";

export function demandOpen(note: NfeJson): void {
  if (mayChange(note)) return;
  throw invalid(`A nota está ${note.situacao} e não pode mais ser alterada.`);
}

export const labelOf = ({ numero, tipo }: NfeJson): string => `${noteKind(tipo).nome}${numero ? ` ${numero}` : ""}`;

/** Finds a note of the given kind; ids of other kinds count as missing. */
export function noteOf(context: Context, id: string | undefined, tipo?: TipoDocumento): NfeJson {
  const note = notes(context).get(id ?? "");
  if (tipo && note.tipo !== tipo) throw invalid("Esta nota é de outro tipo. Abra-a na tela dela.", "id");
  return note;
}

/** Recalculates amounts, taxes and totals; those of incoming notes are the issuer's, and stay. */
export const computed = (context: Context, note: NfeJson): NfeJson =>
  isIncoming(note)
    ? note
    : {
        ...withTotals(withTaxes(context, withAmounts(note), issuerOf(context))),
        semVenda: onlyMoves(context, note),
      };

/** Month and category in which a note is booked. */
function bookedIn({ tipo, situacao = "", dataHoraEmissao, entradaDataHoraAceiteRejeicao }: NfeJson): string[] {
  const isBooked = noteKind(tipo).isIncoming
    ? situacao === "ACEITA"
    : /^(AUTORIZADA|CANCELADA|DENEGADA)$/.test(situacao);
  const day = noteKind(tipo).isIncoming ? entradaDataHoraAceiteRejeicao : dataHoraEmissao;
  return isBooked && day ? [dayOf(day).slice(0, 7), situacao] : [];
}

/** Tells the accountant about changes in a month that he has received already. */
export function tellAccountant(context: Context, before: NfeJson, note: NfeJson): void {
  tellMoved(bookedIn(before), bookedIn(note), (month) => tellMonth(context, month));
}

/** Stores a note. Only steps that users look up later create a version, not changes of single items. */
export function keepNote(context: Context, note: NfeJson, { version = false } = {}): NfeJson {
  const before = version ? notes(context).get(note.id!) : note;
  const kept = notes(context).update(note.id!, note, { version });
  if (version) tellAccountant(context, before, kept);
  return kept;
}

/** Changes a note that can still be changed, recalculates and stores it. */
export const changeNote = (
  context: Context,
  id: string | undefined,
  tipo: TipoDocumento,
  change: (note: NfeJson) => NfeJson,
): NfeJson =>
  context.transaction(() => {
    const note = noteOf(context, id, tipo);
    demandOpen(note);
    return keepNote(context, computed(context, change(note)));
  });

export function noteEvent(
  context: Context,
  codigo: string,
  descricao: string,
  more: NfeEventoJson = {},
): NfeEventoJson {
  const now = new Date().toISOString();
  return {
    id: newId(),
    codigo,
    descricao,
    createdAt: now,
    dataHoraEvento: now,
    userName: context.caller.user?.name ?? "Sistema",
    ...more,
  };
}

/** Runs a step that follows from the authority's decision. If it is refused, the decision stays, and the note gets a remark. */
export function orNoted(context: Context, note: NfeJson, step: () => void, codigo: string, intro = ""): NfeJson {
  try {
    context.transaction(step);
    return note;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, codigo, `${intro}${error.message}`)] };
  }
}

/** Members of the settings for each kind of note. */
export const settingsOf = { nfe: "nfeConfig", nfce: "nfceConfig" } as const satisfies Record<OwnNote, string>;

/** Default values of a new note. */
function usual(context: Context, tipo: OwnNote): NfeJson {
  const { dfe } = issuerOf(context).config;
  const settings = dfe?.[settingsOf[tipo]];
  return {
    tipoOperacao: "s",
    finalidadeEmissao: "nor",
    naturezaOperacao: "VENDA",
    transpModFrete: "sem",
    serie: settings?.seriePadrao || 1,
    pessoa: {},
  };
}

const withIds = <T extends { id?: string }>(rows: readonly T[] = []): T[] =>
  rows.map((row) => (row.id ? row : { ...row, id: newId() }));

/** Completes a payment with the data of its method. */
export function withMethod(context: Context, payment: NfePagamentoJson): NfePagamentoJson {
  const { formaPagamentoId: id } = payment;
  const method = id ? context.records(PaymentMethodSchema).find(id) : undefined;
  if (!method) return payment;
  return {
    ...payment,
    tipoPagamento: payment.tipoPagamento || method.tipoPagamento,
    formaPagamentoNome: payment.formaPagamentoNome || method.nome,
    adquirenteCnpj: payment.adquirenteCnpj || method.adquirenteCnpj,
    bandeira: payment.bandeira || method.bandeira,
  };
}

/** Content of a new note. State, number, key and totals are set by the system. */
type NoteDraft = Omit<NfeJson, "id" | "tipo" | "situacao" | "numero" | "chave">;

/**
 * Creates a note that can be changed and issued like a typed one. `origens` names its sources, such as "pedido:" with the order's id; items need
 * product or name, quantity and price.
 */
export function makeNote(context: Context, tipo: OwnNote, draft: NoteDraft): NfeJson {
  const { user } = context.caller;
  // Remove undefined members, which would hide the default values.
  const given = Object.fromEntries(Object.entries(draft).filter(([, value]) => value !== undefined && value !== ""));
  const standard = usual(context, tipo);
  const note: NfeJson = {
    ...standard,
    ...given,
    serie: draft.serie || standard.serie,
    tipo,
    situacao: "DIGITADA",
    tipoAmbiente: "2",
    formaEmissao: "1",
    formaEmissaoDescricao: "Normal",
    produtos: withIds<NfeProdutoJson>(draft.produtos).map((item) => completed(context, item)),
    pagamentos: withIds(draft.pagamentos).map((payment) => withMethod(context, payment)),
    duplicatas: withIds(draft.duplicatas),
    volumes: withIds(draft.volumes),
    referencias: withIds(draft.referencias),
    userId: user?.id,
    userName: user?.name ?? "Sistema",
  };
  return notes(context).create(computed(context, followingMove(context, note)));
}
