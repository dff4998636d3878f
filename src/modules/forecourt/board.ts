/** The forecourt at the till: registered nozzles, what the pumps say of them, and the fill-ups that wait. */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import type { ComandoJson } from "#schema/comando/comando_pb.js";
import type { BicoPistaJson } from "#schema/pista/pista_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { formataDinheiro, formataNumero, quantityText, toNumber } from "@/core/format/numbers";
import { fromCents, lineTotal, toCents } from "@/core/money/money";
import { asOfNow } from "./shared/reservations";

export type Status = "livre" | "abastecendo" | "aguardando" | "sem-comunicacao" | "sem-cadastro";

/**
 * One card of the board, made anew by each `buildBoard`; `status` is derived from the other
 * members and the agent, so it must not be set on its own.
 */
export interface BoardNozzle {
  numero: number;
  numBomba: string;
  numTanque: string;
  produto: string;
  produtoId: string | null;
  tipoPreco?: string;
  preco: number;
  precoAvista?: number;
  precoAprazo?: number;
  cadastrado: boolean;
  /**
   * Null until the pumps have named this nozzle; after that the pump's state without its prefix,
   * or empty text if it sent none.
   */
  estado: string | null;
  volumeParcial: number;
  valorParcial: number;
  encerrante: number | null;
  pendentes: AbastecimentoJson[];
  /**
   * Held by a sale that is under way. These do not count for the status, unlike `pendentes`.
   */
  emVenda: AbastecimentoJson[];
  status: Status;
}

export interface Agent {
  pareado: boolean;
  /** The program has answered a short while ago. */
  responde: boolean;
}

/** Fuel that flows comes first, then what waits to be paid. A station without a paired program sells by hand. */
export function statusOf(
  { estado, pendentes, cadastrado }: Pick<BoardNozzle, "estado" | "pendentes" | "cadastrado">,
  { pareado, responde }: Agent,
): Status {
  // A state of flowing fuel from a program that is silent may be long past, so it counts only
  // while the program responds.
  if (estado === "ABASTECENDO" && responde) return "abastecendo";
  // Stands before the checks of register and connection, so that fuel already sold can be charged
  // even when the pump is silent.
  if (pendentes.length) return "aguardando";
  if (!cadastrado) return "sem-cadastro";
  return pareado && (!responde || estado === "FALHA") ? "sem-comunicacao" : "livre";
}

/**
 * Works in three passes that must keep their order: the register makes the entries, the pumps
 * update them or add unknown nozzles, and the fill-ups are then laid on whatever is there.
 */
export function buildBoard(
  registered: readonly BicoJson[],
  live: readonly BicoPistaJson[],
  fillUps: readonly AbastecimentoJson[],
  agent: Agent,
  now = Date.now(),
): BoardNozzle[] {
  // Without `status`, which can be told only once all fill-ups are in place.
  const board = new Map<number, Omit<BoardNozzle, "status">>();
  // A function, not a constant, because each nozzle needs its own two arrays to push into.
  const fresh = () => ({
    estado: null,
    volumeParcial: 0,
    valorParcial: 0,
    encerrante: null,
    pendentes: [],
    emVenda: [],
  });
  for (const bico of registered) {
    // Made a number on all three sides, so that 7 and "7" meet under one key. If the register
    // names a number twice, the later one stays.
    const numero = Number(bico.numero);
    board.set(numero, {
      ...fresh(),
      numero,
      numBomba: bico.numBomba ?? "",
      numTanque: bico.numTanque ?? "",
      produto: bico.produtoNome ?? "",
      produtoId: bico.produtoId ?? null,
      tipoPreco: bico.tipoPreco,
      preco: toNumber(bico.preco),
      precoAvista: toNumber(bico.precoAvista),
      precoAprazo: toNumber(bico.precoAprazo),
      cadastrado: true,
    });
  }
  for (const nozzle of live) {
    const numero = Number(nozzle.numero);
    // A nozzle that only the pumps know still gets a card, marked as not registered, so that it is
    // noticed and not lost.
    const entry = board.get(numero) ?? {
      ...fresh(),
      numero,
      numBomba: nozzle.bomba ?? "",
      numTanque: nozzle.tanque ?? "",
      produto: "Bico sem cadastro",
      produtoId: null,
      preco: toNumber(nozzle.preco),
      cadastrado: false,
    };
    // Spread first, so that the pump's figures win and the register's names remain.
    // "ESTADO_BICO_LIVRE" becomes "LIVRE". A price of 0 or none keeps the registered one, while
    // 5.89 replaces a registered 4.
    board.set(numero, {
      ...entry,
      estado: String(nozzle.estado ?? "").replace("ESTADO_BICO_", ""),
      volumeParcial: toNumber(nozzle.volumeParcial),
      valorParcial: toNumber(nozzle.valorParcial),
      encerrante: nozzle.encerrante === undefined ? null : toNumber(nozzle.encerrante),
      preco: toNumber(nozzle.preco) > 0 ? toNumber(nozzle.preco) : entry.preco,
    });
  }
  for (const given of fillUps) {
    // A reservation that has run out comes back as pending. The checks below must therefore read
    // this copy and not `given`.
    const fillUp = asOfNow(given, now);
    // Undefined where no nozzle has this number; such a fill-up is left out of the board.
    const entry = board.get(Number(fillUp.numBico));
    if (fillUp.situacao === "SITUACAO_EM_VENDA") entry?.emVenda.push(fillUp);
    if (fillUp.situacao === "SITUACAO_PENDENTE") entry?.pendentes.push(fillUp);
  }
  return [...board.values()]
    .sort((a, b) => a.numero - b.numero)
    .map((entry) => ({ ...entry, status: statusOf(entry, agent) }));
}

/** Messages and lists may overtake each other: of one fill-up the state that changed last counts. */
export function mergeFillUps(
  known: readonly AbastecimentoJson[],
  news: readonly AbastecimentoJson[],
): AbastecimentoJson[] {
  const all = new Map(known.map((fillUp) => [fillUp.id, fillUp]));
  for (const fillUp of news) {
    const before = all.get(fillUp.id);
    // At equal times the news win. If either time is missing the comparison with NaN is false, and
    // what was known stays.
    if (!before || Date.parse(fillUp.updatedAt ?? "") >= Date.parse(before.updatedAt ?? "")) all.set(fillUp.id, fillUp);
  }
  // Filtered only after the merge: a sold fill-up first has to replace its waiting state, or that
  // would remain on the board.
  return [...all.values()].filter(
    ({ situacao }) => situacao === "SITUACAO_PENDENTE" || situacao === "SITUACAO_EM_VENDA",
  );
}

/** The pump has taken a new price. */
export const withNewPrice = (
  nozzles: readonly BicoJson[],
  { numeroBico, precoAvista, precoAprazo }: ComandoJson,
): BicoJson[] =>
  nozzles.map((bico) =>
    bico.numero === numeroBico
      ? {
          ...bico,
          precoAvista,
          precoAprazo,
          preco: (bico.tipoPreco === "aprazo" && toNumber(precoAprazo)) || toNumber(precoAvista),
        }
      : bico,
  );

// --- Into the sale

/** What makes the item come to the amount that the pump has shown. */
export function confereValor(
  volume: unknown,
  preco: unknown,
  valorBomba: unknown,
): { descontoValor: number; acrescimoValor: number } {
  // Counted in whole cents, so no fractions build up. For 35.412 litres at 6.199 the line comes to
  // 21952 cents; a pump total of 219.51 gives −1, which is a discount of 0.01.
  const difference = toCents(valorBomba as number) - lineTotal(preco as number, volume as number);
  // At most one of the two is above zero, and both are 0 when the amounts agree.
  return { descontoValor: fromCents(Math.max(0, -difference)), acrescimoValor: fromCents(Math.max(0, difference)) };
}

/** Charged more than litres × price by more than a cent. */
const isAbove = ({ volume, precoUnitario, valorTotal }: AbastecimentoJson) =>
  toCents(confereValor(volume, precoUnitario, valorTotal).acrescimoValor) > 1;

/**
 * Returns empty text when no fill-up is above. Ten litres at 5 shown as 50.01 pass, being one cent
 * off; 50.02 is told with its figures. Several are only counted.
 */
export function priceWarning(fillUps: readonly AbastecimentoJson[]): string {
  const above = fillUps.filter(isAbove);
  const [first] = above;
  if (!first) return "";
  const end = "O cupom sai com o valor da bomba; confira o preço na automação.";
  return above.length === 1
    ? `A bomba cobrou ${formataDinheiro(first.valorTotal)} por ${quantityText(first.volume)} L × ${toNumber(first.precoUnitario).toLocaleString("pt-BR", { style: "currency", currency: "BRL", minimumFractionDigits: 2, maximumFractionDigits: 3 })}. ${end}`
    : `${above.length} abastecimentos com valor da bomba acima de litros × preço. ${end}`;
}

/**
 * Level 1 means the credit price; any other level, or none, leaves the nozzle's own price table.
 */
export const tabelaDoNivel = (nivel: number | undefined, tipoPreco = ""): string =>
  nivel === 1 ? "aprazo" : tipoPreco;

export interface Attendant {
  pessoaId: string;
  nome: string;
}

/**
 * Holds plain numbers and texts, already converted from what the server sent. What only a pump can
 * tell, such as the meter readings and the fill-up's ids, is optional.
 */
export interface FuelSale {
  produtoId: string;
  numero: number;
  numBomba?: string;
  numTanque?: string;
  preco: number;
  quantidade: number;
  tabelaPreco: string;
  descontoValor?: number;
  acrescimoValor?: number;
  frentistaId: string;
  frentistaNome: string;
  encerranteInicial?: number;
  encerranteFinal?: number;
  abastecimentoIds?: string[];
  veiculoTag?: string;
  postoPlaca?: string;
}

/** What the sale takes of a reserved fill-up. */
export const saleOf = (fillUp: AbastecimentoJson, nozzle: BoardNozzle): FuelSale => ({
  produtoId: fillUp.produtoId || nozzle.produtoId || "",
  numero: nozzle.numero,
  numBomba: fillUp.numBomba || nozzle.numBomba,
  numTanque: fillUp.numTanque || nozzle.numTanque,
  preco: toNumber(fillUp.precoUnitario),
  quantidade: toNumber(fillUp.volume),
  tabelaPreco: tabelaDoNivel(fillUp.nivelPreco, nozzle.tipoPreco),
  ...confereValor(fillUp.volume, fillUp.precoUnitario, fillUp.valorTotal),
  frentistaId: fillUp.frentistaId ?? "",
  frentistaNome: fillUp.frentistaNome ?? "",
  encerranteInicial: toNumber(fillUp.encerranteInicial),
  encerranteFinal: toNumber(fillUp.encerranteFinal),
  abastecimentoIds: [fillUp.id!],
  veiculoTag: fillUp.veiculoTag,
  postoPlaca: fillUp.postoPlaca,
});

/** With its day, where that is not today: a car that left unpaid may come back. */
export function timeOf(moment: unknown): string {
  // Both are cut to day and month and then compared. On 02/01 a fill-up of 01/01 at 13:05 reads
  // "01/01 13:05"; on its own day just "13:05".
  const [day, today] = [moment as string, new Date()].map((one) => formatDatetime(one, "DD/MM"));
  return formatDatetime(moment as string, day === today ? "HH:mm" : "DD/MM HH:mm");
}
export const fillUpLabel = ({ numBico, dataHora, volume }: AbastecimentoJson): string =>
  `bico ${numBico} ${timeOf(dataHora)} · ${quantityText(volume)} L`;

// --- What the cards say

const litres = (value: unknown) => formataNumero(value, 1);
/**
 * Converts each figure before adding, since one may be missing or come as text; an empty list
 * gives 0.
 */
const sum = (list: readonly AbastecimentoJson[], member: "volume" | "valorTotal") =>
  list.reduce((total, one) => total + toNumber(one[member]), 0);
/**
 * Shows three decimals, as fuel prices have them: 5.5 becomes R$ 5,500.
 */
export const perLitre = (value: unknown): string =>
  toNumber(value).toLocaleString("pt-BR", { style: "currency", currency: "BRL", minimumFractionDigits: 3 });

const stateLabels: Record<Status, string> = {
  livre: "Livre",
  abastecendo: "Abastecendo",
  aguardando: "A receber",
  "sem-comunicacao": "Sem sinal",
  "sem-cadastro": "Sem cadastro",
};

/**
 * A blocked nozzle has no status of its own, so waiting fill-ups or a lost signal are told before
 * the block.
 */
export const stateLabel = ({ status, estado }: BoardNozzle): string =>
  status === "livre" && estado === "BLOQUEADO" ? "Bloqueado" : stateLabels[status];

/** The large figure of a card and the words below it. */
export function cardTexts(nozzle: BoardNozzle): { big: string; small: string; action: string } {
  const { status, pendentes, volumeParcial, valorParcial, precoAvista, precoAprazo, preco, cadastrado } = nozzle;
  // The amount is still running, so no action is offered; fill-ups that wait on the same nozzle
  // are only mentioned as a queue.
  if (status === "abastecendo") {
    return {
      big: formataDinheiro(valorParcial),
      small: `${litres(volumeParcial)} L${pendentes.length ? ` · ${pendentes.length} na fila` : ""}`,
      action: "",
    };
  }
  // Adds up all waiting fill-ups. Two of 50 and 30 show 80 as the large figure and begin the small
  // line with 2.
  if (status === "aguardando") {
    return {
      big: formataDinheiro(sum(pendentes, "valorTotal")),
      small: `${pendentes.length} · ${litres(sum(pendentes, "volume"))} L`,
      action: "Escolher venda →",
    };
  }
  // Leaves the silent and the unregistered nozzle. The silent one can still be sold by hand; the
  // unregistered one offers no sale, as it has no product id.
  if (status !== "livre")
    return {
      big: "",
      small: cadastrado ? "sem comunicação" : "sem cadastro",
      action: cadastrado ? "+ Venda direta" : "",
    };
  // Named only where a credit price exists and differs from the cash price, so that the same
  // figure is not shown twice.
  const credit = precoAprazo && precoAprazo !== precoAvista ? ` · A prazo ${perLitre(precoAprazo)}` : "";
  return { big: "", small: `À vista ${perLitre(precoAvista || preco)}${credit}`, action: "+ Venda direta" };
}
