/** What the optics block of a sales document consists of, for client and gateway. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { OticaFormulaJson, OticaJson, OticaLenteContatoJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import { onlyNumber } from "../../../core/format/text.ts";

export interface Option {
  value: string;
  text: string;
}

/** Where an order comes from by which a customer pays for a rework. */
export const RETRABALHO = "OTICA_RETRABALHO";

export const OCULOS = "OCULOS";
export const LENTE_CONTATO = "LENTE_CONTATO";

export const tiposReceita: Option[] = [
  { value: OCULOS, text: "Óculos" },
  { value: LENTE_CONTATO, text: "Lente de contato" },
];
export const tipoReceita = (tipo: string | undefined): string =>
  tiposReceita.find(({ value }) => value === tipo)?.text ?? "";

export const EXAME_LOJA = "EXAME_LOJA";
export const REPOSICAO = "REPOSICAO_MESMO_GRAU";
export const origensReceita: Option[] = [
  { value: "RECEITA_MEDICA", text: "Receita médica" },
  { value: EXAME_LOJA, text: "Exame na loja" },
  { value: REPOSICAO, text: "Reposição do mesmo grau" },
];

export interface Use extends Option {
  /** The lens is fitted at a height: it has more than one power. */
  hasHeight?: boolean;
  /** The lens changes its power without a visible edge. */
  isVariable?: boolean;
}
export const usos: Use[] = [
  { value: "LONGE", text: "Longe" },
  { value: "PERTO", text: "Perto" },
  { value: "MEIA_DISTANCIA", text: "Meia distância" },
  { value: "BIFOCAL", text: "Bifocal", hasHeight: true },
  { value: "MULTIFOCAL", text: "Multifocal", hasHeight: true, isVariable: true },
];
export const usoDoPar = (uso: string | undefined): Use | undefined => usos.find(({ value }) => value === uso);

/** "Par 2 (Perto)": how people speak of one pair among several. */
export const tituloPar = ({ uso }: OticaParJson, index: number): string => {
  const text = usoDoPar(uso)?.text;
  return `Par ${index + 1}${text ? ` (${text.toLowerCase()})` : ""}`;
};

type Piece = "lenteProdutoId" | "armacaoProdutoId";

/** How many pieces of each product are sold. */
function soldPieces({ produtos = [] }: PedidoJson): Map<string, number> {
  const sold = new Map<string, number>();
  for (const { produtoId, quantidade } of produtos)
    if (produtoId) sold.set(produtoId, (sold.get(produtoId) ?? 0) + Number(quantidade ?? 1));
  return sold;
}

/** Fiscal class of lenses for glasses. */
export const LENTES = /^9001[45]/;

/** Lens and frame that are sold and stand in no pair yet. Their fiscal classes tell them from cases and sprays. */
export function pecasVendidas(order: PedidoJson): OticaParJson {
  const free = soldPieces(order);
  for (const id of order.otica?.pares?.flatMap((par) => [par.lenteProdutoId, par.armacaoProdutoId]) ?? [])
    if (id) free.set(id, (free.get(id) ?? 0) - 1);
  const find = (classes: RegExp) =>
    order.produtos?.find(({ ncm = "", produtoId = "" }) => classes.test(onlyNumber(ncm)) && free.get(produtoId)! > 0);
  const [lens, frame] = [find(LENTES), find(/^9003/)];
  return {
    ...(lens && { lenteProdutoId: lens.produtoId, lenteDescricao: lens.nome }),
    ...(frame && { armacaoProdutoId: frame.produtoId, armacaoDescricao: frame.nome }),
  };
}

/** The pairs of a changed sale: what was sold in place of another lens or frame stands in the pair of that one. */
export function paresComTrocas(order: PedidoJson, before: PedidoJson): OticaParJson[] {
  const [now, then] = [soldPieces(order), soldPieces(before)];
  const pares = [...(order.otica?.pares ?? [])];
  const produtos = order.produtos?.filter(
    ({ produtoId = "" }) => (now.get(produtoId) ?? 0) > (then.get(produtoId) ?? 0),
  );
  /** Of several pairs with the same piece, the one that stands where its line stood. */
  const placeOf = (piece: Piece, id: string) => {
    const own = pares.flatMap((par, place) => (par[piece] === id ? place : []));
    const lines = before.produtos?.filter(({ produtoId }) => produtoId === id) ?? [];
    const changed = lines.findIndex(
      (line) => !order.produtos?.some((one) => one.id === line.id && one.produtoId === id),
    );
    return own.length > (now.get(id) ?? 0) ? (own[changed] ?? own.at(-1)) : undefined;
  };
  const exchange = (piece: Piece, partOf: (free: OticaParJson) => OticaParJson) => {
    for (const id of new Set(pares.flatMap((par) => par[piece] || []))) {
      const place = placeOf(piece, id);
      const free = pecasVendidas({ produtos, otica: { pares } });
      if (place !== undefined && free[piece]) pares[place] = { ...pares[place], ...partOf(free) };
    }
  };
  exchange("lenteProdutoId", ({ lenteProdutoId, lenteDescricao }) => ({ lenteProdutoId, lenteDescricao }));
  exchange("armacaoProdutoId", ({ armacaoProdutoId, armacaoDescricao }) => ({ armacaoProdutoId, armacaoDescricao }));
  return pares;
}

/** A number as the schema has it, or as a field holds it; blank is 0. */
export const numero = (value: unknown): number => Number(value ?? 0) || 0;

export const isEmptyPart = (part: object | undefined | null): boolean =>
  Object.values(part ?? {}).every((value) => !value || (typeof value === "object" && isEmptyPart(value as object)));

/** Null is a blank field; the schema knows no such value. */
const blank = null as unknown as undefined;

/** Puts what is missing into the object and tells whether anything was. */
function complete(owner: object, names: readonly string[], make: () => unknown = () => ({})): boolean {
  const members = owner as Record<string, unknown>;
  const missing = names.filter((name) => members[name] == null);
  for (const name of missing) members[name] = make();
  return missing.length > 0;
}

function blankZeros(part: object): boolean {
  const members = part as Record<string, unknown>;
  const zeros = Object.keys(members).filter((name) => members[name] === 0);
  for (const name of zeros) members[name] = blank;
  return zeros.length > 0;
}

/** Completes the block, so that forms can bind to all of it; true when that changed anything. */
export function normalizaOtica(otica: OticaJson): boolean {
  const eyes = ["olhoDireito", "olhoEsquerdo", "ambosOlhos"];
  const steps = [
    complete(otica, ["receita", "od", "oe", "acuidadeVisual", "lenteContato"]),
    complete(otica, ["pares", "ocorrencias"], () => []),
    complete(otica.acuidadeVisual!, ["sc", "cc"]),
    complete(otica.acuidadeVisual!.sc!, eyes),
    complete(otica.acuidadeVisual!.cc!, eyes),
    complete(otica.lenteContato!, ["od", "oe"]),
    ...[otica.od!, otica.oe!, otica.lenteContato!].map(blankZeros),
    ...otica.pares!.flatMap((par) => [
      complete(par, ["medidas", "laboratorio", "conferencia"]),
      complete(par.conferencia!, ["od", "oe"]),
      ...[par, par.medidas!, par.conferencia!.od!, par.conferencia!.oe!].map(blankZeros),
    ]),
  ];
  return steps.includes(true);
}

export const novaOtica = (tipo: string): OticaJson => {
  const otica: OticaJson = { receita: { tipo, origem: "RECEITA_MEDICA" } };
  normalizaOtica(otica);
  return otica;
};

const emptyLens = (): OticaLenteContatoJson => ({ od: {}, oe: {} });
export const limpaLenteContato = (otica: OticaJson): void => void (otica.lenteContato = emptyLens());

const copied = <Part extends object>(part: Part | undefined): Part => ({ ...part }) as Part;

/** The earlier prescription becomes the base of this one, which keeps its own origin, date, acuity, pairs and occurrences. */
export function aplicaReceitaBase(otica: OticaJson, base: OticaJson): void {
  const { tipo, medicoId = "", medicoNome = "", medicoRegistro = "" } = base.receita ?? {};
  otica.receita = { ...otica.receita, ...(tipo && { tipo }), medicoId, medicoNome, medicoRegistro };
  otica.od = copied<OticaFormulaJson>(base.od);
  otica.oe = copied<OticaFormulaJson>(base.oe);
  otica.lenteContato = {
    ...emptyLens(),
    ...base.lenteContato,
    od: copied(base.lenteContato?.od),
    oe: copied(base.lenteContato?.oe),
  };
}

/** For another sale with the same glasses: what became of the first ones stays with them. */
export function oticaParaOutroPedido(otica: OticaJson | undefined): OticaJson | undefined {
  if (!otica) return undefined;
  return {
    ...otica,
    ocorrencias: [],
    pares: otica.pares?.map((par) => ({ ...par, laboratorio: {}, conferencia: {} })),
  };
}

/** What lists and boards may tell: where the glasses are, and nothing of the eyes that they are for. */
export const resumoOtica = ({ receita, pares = [], ocorrencias = [] }: OticaJson): OticaJson => ({
  receita: { tipo: receita?.tipo },
  pares: pares.map(({ id, laboratorio, conferencia }) => ({
    id,
    laboratorio,
    conferencia: { conferidoEm: conferencia?.conferidoEm },
  })),
  ocorrencias: ocorrencias.map(({ id, parId, resolvidaEm }) => ({ id, parId, resolvidaEm })),
});
