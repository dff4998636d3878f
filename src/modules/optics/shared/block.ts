/** What the optics block of a sales document consists of, for client and gateway. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { OticaFormulaJson, OticaJson, OticaLenteContatoJson, OticaParJson } from "#schema/pedido/optics_pb.js";

export interface Option {
  value: string;
  text: string;
}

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

/** Lens and frame that are sold and stand in no pair yet. Their fiscal classes tell them from cases and sprays. */
export function pecasVendidas({ produtos = [], otica }: PedidoJson): OticaParJson {
  const used = new Set(
    otica?.pares?.flatMap(({ lenteProdutoId, armacaoProdutoId }) => [lenteProdutoId, armacaoProdutoId]),
  );
  const find = (classes: RegExp) =>
    produtos.find(({ ncm = "", produtoId }) => classes.test(ncm.replace(/\D/g, "")) && !used.has(produtoId));
  const [lens, frame] = [find(/^9001[45]/), find(/^9003/)];
  return {
    ...(lens && { lenteProdutoId: lens.produtoId, lenteDescricao: lens.nome }),
    ...(frame && { armacaoProdutoId: frame.produtoId, armacaoDescricao: frame.nome }),
  };
}

/** The pairs of a changed sale: what was sold in place of another lens or frame stands in the pair of that one. */
export function paresComTrocas(order: PedidoJson, before: PedidoJson): OticaParJson[] {
  const sold = ({ produtos = [] }: PedidoJson) => new Set(produtos.map(({ produtoId }) => produtoId));
  const [now, then] = [sold(order), sold(before)];
  const isExchanged = (id?: string, next?: string) => Boolean(id && next) && !now.has(id) && !then.has(next);
  const pares = [...(order.otica?.pares ?? [])];
  for (const [index, par] of pares.entries()) {
    const { lenteProdutoId, lenteDescricao, ...frame } = pecasVendidas({ ...order, otica: { pares } });
    pares[index] = {
      ...par,
      ...(isExchanged(par.lenteProdutoId, lenteProdutoId) && { lenteProdutoId, lenteDescricao }),
      ...(isExchanged(par.armacaoProdutoId, frame.armacaoProdutoId) && frame),
    };
  }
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
