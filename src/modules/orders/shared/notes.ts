/** The fiscal notes that a sales document became. For client and gateway. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { onlyCpfCnpj } from "../../../core/format/text.ts";
import { noteKinds, type NoteKind, type SaleNote } from "../../nfe/shared/noteKinds.ts";

export interface NoteOn {
  kind: SaleNote;
  id: string;
  numero: string;
  chave: string;
  situacao: string;
}

/** The document's note of this kind; without an `id` it has none. An NFS-e stands on the document itself or in `dfe`. */
export function noteOn(order: PedidoJson, kind: SaleNote): NoteOn {
  const apart = kind === "nfse" ? order.dfe?.nfse : undefined;
  return {
    kind,
    id: apart?.id || order[`${kind}Id` as const] || "",
    numero: String(apart?.numero || order[`${kind}Numero` as const] || ""),
    chave: apart?.chave || order[`${kind}Chave` as const] || "",
    situacao: apart?.situacao || order[`${kind}Situacao` as const] || "",
  };
}

/** "NFC-e 30" */
export const noteName = ({ kind, numero }: NoteOn): string => `${noteKinds[kind].nome} ${numero}`.trim();

const kinds = (Object.keys(noteKinds) as NoteKind[]).filter((kind): kind is SaleNote => noteKinds[kind].isOfSales);

/** Why a document can't be cancelled yet: nobody knows whether its note counts. */
export function waitingText(order: PedidoJson): string {
  const waiting = notesOn(order).find(({ situacao }) => /PENDENTE|PROCESSANDO/.test(situacao));
  if (!waiting) return "";
  const authority = waiting.kind === "nfse" ? "da prefeitura" : "da SEFAZ";
  return `A ${noteName(waiting)} ainda espera a resposta ${authority}. Quando ela chegar, o cancelamento é possível.`;
}

/** Services of several codes have a note each. The first is the one that is least finished. */
export const serviceNotesOn = (order: PedidoJson): NoteOn[] =>
  [
    noteOn(order, "nfse"),
    ...(order.dfe?.outrasNfse ?? []).map(({ id = "", numero = "", chave = "", situacao = "" }) => ({
      kind: "nfse" as const,
      id,
      numero,
      chave,
      situacao,
    })),
  ].filter(({ id }) => id !== "");

export const notesOn = (order: PedidoJson): NoteOn[] =>
  kinds
    .flatMap((kind) => (kind === "nfse" ? serviceNotesOn(order) : noteOn(order, kind)))
    .filter(({ id }) => id !== "");

/** The sent note that bears the document's goods: with it, there is no other one of them. */
export const goodsNoteOn = (order: PedidoJson): NoteOn | undefined =>
  (["nfe", "nfce"] as const)
    .map((kind) => noteOn(order, kind))
    .find(({ situacao }) => situacao === "PENDENTE" || situacao === "AUTORIZADA");

/** The documents that one note can stand for: it has one customer. */
export const byCustomer = <T extends Pick<PedidoJson, "pessoa">>(orders: readonly T[]): T[][] => [
  ...Map.groupBy(orders, ({ pessoa }) => onlyCpfCnpj(pessoa?.cpfCnpj) || pessoa?.id || pessoa?.nome).values(),
];

/** A note that counts no more. */
const isOver = /CANCELAD|INUTILIZAD|REJEITAD|DENEGAD|SUBSTITUID/;

/** What its paper has to say then. */
export const voidNoteText = ({ kind, situacao }: NoteOn): string =>
  isOver.test(situacao) ? `${noteKinds[kind].nome} ${situacao} - SEM VALOR FISCAL` : "";

export const standingNotesOn = (order: PedidoJson): NoteOn[] =>
  notesOn(order).filter(({ situacao }) => !isOver.test(situacao));

/** Notes that the authority has, or may have. */
export const sentNotesOn = (order: PedidoJson): NoteOn[] =>
  standingNotesOn(order).filter(({ situacao }) => situacao !== "DIGITADA" && situacao !== "INCONSISTENTE");
