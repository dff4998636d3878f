/** The rules of prescriptions and of the finished lenses, for client and gateway. Nothing here throws: who calls decides. */
import type { OticaConfigJson } from "#schema/config/sales_pb.js";
import type { OticaFormulaJson, OticaJson, OticaParJson, OticaReceitaJson } from "#schema/pedido/optics_pb.js";
import { EXAME_LOJA, isEmptyPart, LENTE_CONTATO, numero, REPOSICAO, usoDoPar } from "./block.ts";
import { toleranciasConferencia } from "../tolerances.ts";

export { aplicaReceitaBase, normalizaOtica } from "./block.ts";
export { toleranciasConferencia } from "../tolerances.ts";

interface ProblemaFormula {
  campo: keyof OticaFormulaJson;
  mensagem: string;
}

const fold = (value: number) => Math.round(value * 100);

// --- How they are written

/** "+0,75", "−1,25": dioptres always bear their sign. */
export function dioptrias(value: unknown): string {
  const number = numero(value);
  const digits = (Math.abs(fold(number)) / 100).toFixed(2).replace(".", ",");
  return `${number < 0 ? "−" : number > 0 ? "+" : ""}${digits}`;
}

/** "−1,25 −0,50 × 90° ad. +2,00" */
export function textoFormula({ esferico, cilindro, eixo, adicao }: OticaFormulaJson = {}): string {
  const parts = [dioptrias(esferico)];
  if (numero(cilindro)) parts.push(`${dioptrias(cilindro)} × ${numero(eixo) || "?"}°`);
  if (numero(adicao)) parts.push(`ad. ${dioptrias(adicao)}`);
  return parts.join(" ");
}

/** The same lens, written with the other sign of the cylinder. */
export function transpoeFormula(formula: OticaFormulaJson): OticaFormulaJson {
  const [sphere, cylinder, axis] = [numero(formula.esferico), numero(formula.cilindro), numero(formula.eixo)];
  if (!cylinder) return { ...formula };
  return {
    ...formula,
    esferico: fold(sphere + cylinder) / 100,
    cilindro: -cylinder,
    // Without an axis there is none to turn.
    ...(axis && { eixo: axis <= 90 ? axis + 90 : axis - 90 }),
  };
}

// --- What is missing or cannot be

export function validaFormula(formula: OticaFormulaJson | undefined | null, olho: string): ProblemaFormula[] {
  if (!formula) return [];
  const problems: ProblemaFormula[] = [];
  const add = (campo: ProblemaFormula["campo"], mensagem: string) => problems.push({ campo, mensagem });
  const steps = { esferico: "Esférico", cilindro: "Cilindro", adicao: "Adição", prisma: "Prisma" } as const;
  for (const campo of Object.keys(steps) as (keyof typeof steps)[]) {
    if (!Number.isInteger(numero(formula[campo]) * 4)) add(campo, `${steps[campo]} ${olho}: use passos de 0,25.`);
  }
  const [axis, addition] = [numero(formula.eixo), numero(formula.adicao)];
  if (numero(formula.cilindro) && !(axis >= 1 && axis <= 180))
    add("eixo", `Eixo ${olho} é obrigatório quando há cilindro (1 a 180).`);
  if (addition && (addition < 0.75 || addition > 4)) add("adicao", `Adição ${olho} deve estar entre +0,75 e +4,00.`);
  const distances = { dnp: "DNP", dnpPerto: "DNP de perto" } as const;
  for (const campo of Object.keys(distances) as (keyof typeof distances)[]) {
    const distance = numero(formula[campo]);
    if (distance && (distance < 20 || distance > 40))
      add(campo, `${distances[campo]} ${olho} deve estar entre 20 e 40 mm.`);
  }
  if (numero(formula.prisma) && !formula.basePrisma) add("basePrisma", `Informe a base do prisma ${olho}.`);
  return problems;
}

export function validaReceita(receita: OticaReceitaJson | undefined | null, settings: OticaConfigJson = {}): string[] {
  const { origem, medicoNome, medicoRegistro, data, pedidoOrigemNumero } = receita ?? {};
  const texts: string[] = [];
  if (origem === EXAME_LOJA) {
    if (!medicoNome || !medicoRegistro) texts.push("Exame na loja: informe o profissional com o registro.");
    if (!settings?.permiteExameLoja)
      texts.push("Receita de exame na loja não está habilitada nas configurações de vendas.");
  } else if (origem === REPOSICAO) {
    if (!pedidoOrigemNumero) texts.push("Reposição: informe o nº do pedido de origem.");
  } else {
    if (!medicoNome) texts.push("Informe o médico da receita.");
    if (!data) texts.push("Informe a data da receita.");
  }
  return texts;
}

export function validaPar(par: OticaParJson, number: number, { od, oe }: OticaJson): string[] {
  const texts: string[] = [];
  const both = (one: unknown, other: unknown) => Boolean(numero(one) && numero(other));
  if (!par.uso) texts.push("informe o uso.");
  if (!par.lenteDescricao && !par.lenteProdutoId) texts.push("escolha a lente.");
  if (par.uso === "PERTO") {
    if (!both(od?.dnpPerto, oe?.dnpPerto)) texts.push("informe a DNP de perto de OD e OE.");
  } else if (!both(od?.dnp, oe?.dnp)) texts.push("informe a DNP de OD e OE.");
  if (usoDoPar(par.uso)?.hasHeight && !both(par.alturaOd, par.alturaOe))
    texts.push("informe a altura de montagem de OD e OE.");
  return texts.map((text) => `Par ${number}: ${text}`);
}

export function validaLenteContato({ od, oe, lenteContato }: OticaJson): string[] {
  const eyes = [lenteContato?.od, lenteContato?.oe];
  const texts: string[] = [];
  if (isEmptyPart(od) || isEmptyPart(oe)) texts.push("Informe o poder (grau) de OD e OE.");
  if (!eyes.every((eye) => eye?.curvaBase)) texts.push("Informe a curva base de OD e OE.");
  if (!eyes.every((eye) => eye?.diametro)) texts.push("Informe o diâmetro de OD e OE.");
  if (!eyes.every((eye) => eye?.marcaModelo)) texts.push("Informe a marca/modelo de OD e OE.");
  return texts;
}

/** Everything that should be right before lenses are made. */
export function validaOtica(otica: OticaJson | undefined | null, settings?: OticaConfigJson): string[] {
  if (!otica) return [];
  const texts = validaReceita(otica.receita, settings);
  if (otica.receita?.tipo === LENTE_CONTATO) return [...texts, ...validaLenteContato(otica)];
  const problems = validaFormula(otica.od, "OD").length + validaFormula(otica.oe, "OE").length;
  if (problems) texts.push(problems === 1 ? "Corrija o erro da fórmula." : `Corrija os ${problems} erros da fórmula.`);
  const { pares = [] } = otica;
  return pares.length
    ? [...texts, ...pares.flatMap((par, index) => validaPar(par, index + 1, otica))]
    : [...texts, "Inclua ao menos um par."];
}

// --- The finished lenses

interface Verificacao {
  campo: "esferico" | "meridiano" | "cilindro" | "eixo" | "adicao";
  pedido: number;
  medido: number;
  tolerancia: number;
  ok: boolean;
}

/** For comparisons: the same lens, written with minus cylinder. */
const withMinusCylinder = (formula: OticaFormulaJson): OticaFormulaJson =>
  numero(formula.cilindro) > 0 ? transpoeFormula(formula) : formula;

/** How much of the addition a single-vision lens has in its sphere, by its use. */
const additionInSphere: Record<string, number> = { LONGE: 0, PERTO: 1, MEIA_DISTANCIA: 0.5 };

/** What the lens of such a pair must measure: one for reading has the addition in its sphere. */
export function formulaDoUso(formula: OticaFormulaJson, uso = ""): OticaFormulaJson {
  const share = additionInSphere[uso];
  return share === undefined
    ? formula
    : { ...formula, esferico: numero(formula.esferico) + numero(formula.adicao) * share, adicao: 0 };
}

/** Axes are directions: from 178 to 2 degrees it is 4. */
function betweenAxes(one: number, other: number): number {
  const distance = Math.abs(one - other) % 180;
  return Math.min(distance, 180 - distance);
}

export function comparaFormula(
  ordered: OticaFormulaJson | undefined | null,
  measured: OticaFormulaJson | undefined | null,
  uso?: string,
): Verificacao[] {
  const [asked, found] = [withMinusCylinder(formulaDoUso(ordered ?? {}, uso)), withMinusCylinder(measured ?? {})];
  const tolerances = toleranciasConferencia(asked, uso);
  const values = (read: (formula: OticaFormulaJson) => number) => ({ pedido: read(asked), medido: read(found) });
  const checks: Verificacao[] = [];
  const compare = (campo: Verificacao["campo"], tolerancia: number, read: (formula: OticaFormulaJson) => number) => {
    const { pedido, medido } = values(read);
    // In whole hundredths: −1.37 is 0.12 from −1.25, and not a little more.
    checks.push({ campo, pedido, medido, tolerancia, ok: Math.abs(fold(medido) - fold(pedido)) <= fold(tolerancia) });
  };
  compare("esferico", tolerances.meridiano, ({ esferico }) => numero(esferico));
  if (numero(asked.cilindro) || numero(found.cilindro)) {
    compare(
      "meridiano",
      tolerances.meridiano,
      ({ esferico, cilindro }) => (fold(numero(esferico)) + fold(numero(cilindro))) / 100,
    );
    compare("cilindro", tolerances.cilindro, ({ cilindro }) => numero(cilindro));
  }
  if (tolerances.eixo !== null) {
    const { pedido, medido } = values(({ eixo }) => numero(eixo));
    checks.push({
      campo: "eixo",
      pedido,
      medido,
      tolerancia: tolerances.eixo,
      ok: medido > 0 && betweenAxes(pedido, medido) <= tolerances.eixo,
    });
  }
  if (numero(asked.adicao) || numero(found.adicao))
    compare("adicao", tolerances.adicao, ({ adicao }) => numero(adicao));
  return checks;
}

const quantities: Record<Verificacao["campo"], string> = {
  esferico: "esférico",
  meridiano: "segundo meridiano",
  cilindro: "cilindro",
  eixo: "eixo",
  adicao: "adição",
};

function divergenceText(olho: string, { campo, pedido, medido, tolerancia }: Verificacao): string {
  const write = (value: number) => (campo === "eixo" ? `${value}°` : dioptrias(value));
  const allowed = campo === "eixo" ? `${tolerancia}°` : tolerancia.toFixed(2).replace(".", ",");
  return `${olho} ${quantities[campo]}: pedido ${write(pedido)}, medido ${write(medido)} (tolerância ${allowed}).`;
}

export function resultadoConferencia(
  { od, oe }: OticaJson,
  par: OticaParJson,
): { conferido: boolean; divergencias: string[] } {
  const { conferencia = {}, uso } = par;
  const conferido = Boolean(conferencia?.conferidoEm);
  if (!conferido && isEmptyPart(conferencia?.od) && isEmptyPart(conferencia?.oe))
    return { conferido, divergencias: [] };
  const failures = (olho: string, ordered: OticaFormulaJson | undefined, measured: OticaFormulaJson | undefined) =>
    comparaFormula(ordered, measured, uso)
      .filter(({ ok }) => !ok)
      .map((check) => divergenceText(olho, check));
  return { conferido, divergencias: [...failures("OD", od, conferencia?.od), ...failures("OE", oe, conferencia?.oe)] };
}

// --- The way of the glasses

export type AcaoOtica =
  | "enviarLaboratorio"
  | "montarNaLoja"
  | "imprimirOs"
  | "receber"
  | "dadosLaboratorio"
  | "avisarNovoPrazo"
  | "marcarPronto"
  | "entregar"
  | "avisarPronto"
  | "emitirNota"
  | "imprimirTermo"
  | "retrabalho";

export function acoesEtapaOtica(code: string | undefined | null, { podeGerarNota = false } = {}): AcaoOtica[] {
  switch (code) {
    case "NO_LABORATORIO":
      return ["receber", "imprimirOs", "dadosLaboratorio", "avisarNovoPrazo", "retrabalho"];
    case "MONTAGEM":
      return ["marcarPronto", "imprimirOs", "retrabalho"];
    case "PRONTO_RETIRADA":
      return ["entregar", "avisarPronto", "retrabalho"];
    case "ENTREGUE":
      return [...(podeGerarNota ? ["emitirNota" as const] : []), "imprimirTermo", "retrabalho"];
    default:
      return ["enviarLaboratorio", "montarNaLoja", "imprimirOs"];
  }
}
