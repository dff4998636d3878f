/**
 * The kinds of fiscal documents: how they are called, where they are found, and what differs between them. A row a kind:
 * one without a fact does not compile. For client and gateway.
 */
import type { Resource } from "#schema/permissions.ts";

interface Facts {
  /** "NF-e" */
  nome: string;
  /** Title of the screen: "NF-e de entrada". */
  titulo: string;
  /** Heading of its list. */
  plural: string;
  /** Prefix of the permission keys; nobody is granted the last one. */
  permission: Resource | "fiscal.outros";
  /** Path of the screen, without the slash. */
  path: string;
  /** Name under which lookups and dialogs open its form. */
  screen: string;
  filterModule: string;
  /** The model number in the access key; "" where keys name none. */
  model: string;
  /** The official layout. Documents of the layout "NFe" are one record, `NfeJson`, with this kind as `tipo`. */
  layout: "NFe" | "NFSe" | "CTe" | "MDFe";
  /** Beginning of the names of the note's files. */
  file: string;
  /** Key of its printed form. */
  report: string;
  /** Issued to the company by others. */
  isIncoming: boolean;
  /** Sold over the counter, to whoever pays. */
  isConsumerNote: boolean;
  /** Sales become it; the order's members begin with its key: "nfceId", "nfceSituacao". */
  isOfSales: boolean;
  /** The note's items are goods, which may enter or leave stock with it. */
  movesGoods: boolean;
  /** Hours within which the authority cancels it; 0 where it says no general term. */
  cancelHours: number;
}

const kinds = {
  nfe: {
    nome: "NF-e",
    titulo: "NF-e",
    plural: "NF-e emitidas",
    permission: "fiscal.nfe",
    path: "nfe",
    screen: "Nfe",
    filterModule: "nfe",
    model: "55",
    layout: "NFe",
    file: "nfe",
    report: "nfe_impressao_danfe",
    isIncoming: false,
    isConsumerNote: false,
    isOfSales: true,
    movesGoods: true,
    cancelHours: 24,
  },
  nfce: {
    nome: "NFC-e",
    titulo: "NFC-e",
    plural: "NFC-e emitidas",
    permission: "fiscal.nfce",
    path: "nfce",
    screen: "Nfce",
    filterModule: "nfce",
    model: "65",
    layout: "NFe",
    file: "nfce",
    report: "nfce_impressao_danfe",
    isIncoming: false,
    isConsumerNote: true,
    isOfSales: true,
    movesGoods: true,
    cancelHours: 0.5,
  },
  nfeentrada: {
    nome: "NF-e",
    titulo: "NF-e de entrada",
    plural: "NF-e de entrada",
    permission: "fiscal.nfe_entrada",
    path: "nfe-entrada",
    screen: "NfeEntrada",
    filterModule: "nfe_entrada",
    model: "55",
    layout: "NFe",
    file: "nfe",
    report: "nfe_impressao_danfe",
    isIncoming: true,
    isConsumerNote: false,
    isOfSales: false,
    movesGoods: true,
    cancelHours: 0,
  },
  nfse: {
    nome: "NFS-e",
    titulo: "NFS-e",
    plural: "NFS-e emitidas",
    permission: "fiscal.nfse",
    path: "nfse",
    screen: "Nfse",
    filterModule: "nfse",
    model: "",
    layout: "NFSe",
    file: "nfse",
    report: "nfse_impressao_danfse",
    isIncoming: false,
    isConsumerNote: false,
    isOfSales: true,
    movesGoods: false,
    cancelHours: 0,
  },
  cte: {
    nome: "CT-e",
    titulo: "CT-e",
    plural: "CT-e emitidos",
    permission: "fiscal.cte",
    path: "cte",
    screen: "Cte",
    filterModule: "cte",
    model: "57",
    layout: "CTe",
    file: "cte",
    report: "cte_impressao_dacte",
    isIncoming: false,
    isConsumerNote: false,
    isOfSales: false,
    movesGoods: false,
    cancelHours: 168,
  },
  mdfe: {
    nome: "MDF-e",
    titulo: "MDF-e",
    plural: "Manifestos",
    permission: "fiscal.mdfe",
    path: "mdfe",
    screen: "Mdfe",
    filterModule: "mdfe",
    model: "58",
    layout: "MDFe",
    file: "mdfe",
    report: "mdfe_impressao_damdfe",
    isIncoming: false,
    isConsumerNote: false,
    isOfSales: false,
    movesGoods: false,
    cancelHours: 24,
  },
} as const satisfies Record<string, Facts>;

export type NoteKind = keyof typeof kinds;
type Having<Some> = { [Kind in NoteKind]: (typeof kinds)[Kind] extends Some ? Kind : never }[NoteKind];

/** Kinds of the layout "NFe": what the `tipo` of an `NfeJson` can be. */
export type TipoDocumento = Having<{ layout: "NFe" }>;
/** Kinds of the layout "NFe" that the company issues itself. */
export type OwnNote = Having<{ layout: "NFe"; isIncoming: false }>;
/** What a sales document can become. */
export type SaleNote = Having<{ isOfSales: true }>;

export const noteKinds: { readonly [Kind in NoteKind]: Facts & (typeof kinds)[Kind] } = kinds;

const names = Object.keys(kinds) as NoteKind[];
const tiposDocumento = names.filter((name): name is TipoDocumento => kinds[name].layout === "NFe");
export const ownNotes = tiposDocumento.filter((name): name is OwnNote => !kinds[name].isIncoming);

export const isNoteKind = (tipo: unknown): tipo is NoteKind => typeof tipo === "string" && Object.hasOwn(kinds, tipo);
export const isOwnNote = (tipo: unknown): tipo is OwnNote => ownNotes.includes(tipo as OwnNote);

/** Defaults for a kind that this version does not know: moves nothing, and nobody has a right to it. */
const unknown: Facts = {
  nome: "Documento fiscal",
  titulo: "Documento fiscal",
  plural: "Documentos fiscais",
  permission: "fiscal.outros",
  path: "",
  screen: "",
  filterModule: "",
  model: "",
  layout: "NFe",
  file: "documento",
  report: "",
  isIncoming: false,
  isConsumerNote: false,
  isOfSales: false,
  movesGoods: false,
  cancelHours: 0,
};

/** What holds for a stored document. A draft that says no kind yet is an NF-e. */
export const noteKind = (tipo?: string): Facts =>
  isNoteKind(tipo || "nfe") ? kinds[(tipo || "nfe") as NoteKind] : unknown;

/** The kind that records, paths or menus mean; whoever names none means NF-e. */
export const tipoDocumentoOf = (word?: string): TipoDocumento =>
  tiposDocumento.find((name) => name === word || kinds[name].path === word) ?? "nfe";

/** Beginning of the names of the note's files. */
export const fileLabel = (tipo?: string): string => noteKind(tipo).file;

/** What the model in an access key says of a document that the company issued. */
export const kindOfModel = (model: string): NoteKind | undefined =>
  names.find((name) => model && kinds[name].model === model && !kinds[name].isIncoming);
