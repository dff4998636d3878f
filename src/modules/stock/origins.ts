/** From a movement to the document that caused it. */
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { hasKeyForm } from "@/core/brazil/accessKey";
import { findScreen, type ScreenLoader } from "@/core/screens";
import { NfeService } from "@/modules/nfe/shared/NfeService";
import { noteKinds, type TipoDocumento } from "@/modules/nfe/shared/noteKinds";
import { type DocumentType, documentTypes } from "@/modules/orders/shared/documentTypes";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { sourceFacts } from "./shared/sources";

interface OriginLink {
  /** Title of the window, from the document's number. */
  titulo: (numero: string) => string;
  /** Name under which the document's form is shown. */
  componente: string;
  carrega: ScreenLoader;
  /** The document's id, from its number or access key; nothing when there is none. */
  buscaId: (referencia: string) => Promise<string | undefined>;
  /** Permission that opening the document needs. */
  permission: string;
}

/** Screens come with their modules, when they are first opened. */
const load =
  (name: string): ScreenLoader =>
  async () =>
    findScreen(name)!();

const orderLink = (
  { tipo, permission }: Pick<DocumentType, "tipo" | "permission">,
  label: string,
  screen = "OrigemPedido",
): OriginLink => ({
  titulo: (numero) => `${label} Nº ${numero}`,
  componente: screen,
  carrega: load(screen),
  buscaId: async (numero) => (await new PedidoService(tipo).crudList({ main: String(numero) }))[0]?.id,
  permission,
});

const noteLink = (titulo: string, kind: string, componente: string, permission: string): OriginLink => ({
  titulo: () => titulo,
  componente,
  carrega: load(componente),
  buscaId: async (chave) => (await new NfeService().listByChaves(kind, [chave]))[0]?.id,
  permission,
});

/** Documents that movements always name by their id. */
const ownLink = (label: string, componente: string, permission: string): OriginLink => ({
  titulo: (numero) => (numero ? `${label} nº ${numero}` : label),
  componente,
  carrega: load(componente),
  buscaId: () => Promise.resolve(undefined),
  permission,
});

const orders = documentTypes.map(
  (type) => [type.nome, orderLink(type, type.nome, type.tipo === "os" ? "OrdemServico" : "OrigemPedido")] as const,
);
const notes = {
  nfe: "Nota fiscal",
  nfce: "Nota fiscal de consumidor",
  nfeentrada: "Nota fiscal de entrada",
} satisfies Record<TipoDocumento, string>;
const linkToNote = (kind: TipoDocumento) =>
  noteLink(notes[kind], kind, noteKinds[kind].screen, `${noteKinds[kind].permission}.consulta`);
/** Sources that also stand for movements without a document: only the text of the reference tells them apart. */
const byReference: Record<string, OriginLink> = {
  "Entrada nº": ownLink("Entrada", "EntradaEstoque", "estoque.movimento.consulta"),
  "Saída nº": ownLink("Saída", "SaidaEstoque", "estoque.movimento.consulta"),
  "Ajuste nº": ownLink("Ajuste", "AjustesEstoque", "estoque.ajuste.consulta"),
};

/** Notes to consumers move stock as notes do; the model in their access key tells them apart. */
const isForConsumers = (referencia: string) =>
  hasKeyForm(referencia) ? referencia.slice(20, 22) === noteKinds.nfce.model : referencia.startsWith("NFC-e");

function documentLink(origem: string, referencia: string): OriginLink | undefined {
  const { document, isPurchase } = sourceFacts(origem);
  if (document === "note") return linkToNote(isPurchase ? "nfeentrada" : isForConsumers(referencia) ? "nfce" : "nfe");
  return typeof document === "object" ? ownLink(document.label, document.screen, document.permission) : undefined;
}

/** The document as people call it: nobody reads an access key. */
export const documentText = ({ referencia = "", origemNumero }: MovimentoEstoqueJson): string =>
  hasKeyForm(referencia) && origemNumero
    ? `${noteKinds[isForConsumers(referencia) ? "nfce" : "nfe"].nome} nº ${origemNumero}`
    : referencia;

export function linkOf({ origem = "", referencia = "" }: MovimentoEstoqueJson): OriginLink | undefined {
  const isNamed = ([words]: readonly [string, OriginLink]) => referencia.startsWith(words);
  if (sourceFacts(origem).document === "order") return (orders.find(isNamed) ?? orders[0]!)[1];
  const link = documentLink(origem, referencia) ?? Object.entries(byReference).find(isNamed)?.[1];
  return link && findScreen(link.componente) ? link : undefined;
}

/** The id of the document behind a movement, looked up by number or access key where the movement lacks it. */
export const documentIdOf = async (
  link: OriginLink,
  { origemId, origemNumero, referencia = "", origem = "" }: MovimentoEstoqueJson,
): Promise<string | undefined> =>
  origemId || link.buscaId(origem.startsWith("NFE") ? referencia : origemNumero || referencia);
