/** The register against the forecourt as the pumps tell it: what differs, what is to be written, and in which order. */
import type { BicoJson } from "#schema/bico/bico_pb.js";
import type { BombaJson } from "#schema/bomba/bomba_pb.js";
import type { BicoPistaJson, TanquePistaJson } from "#schema/pista/pista_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { TanqueJson } from "#schema/tanque/tanque_pb.js";
import { toNumber } from "@/core/format/numbers";
import { getErrorMessage } from "@/core/services/errors";

type Fuel = Pick<ProdutoJson, "id" | "nome" | "valorUnitario">;

/**
 * One field in which pump and register disagree. The value of campo is also a key of NozzleRow,
 * which lets effective write automacao straight over that field.
 */
interface Difference {
  campo: "numBomba" | "numTanque";
  rotulo: "bomba" | "tanque";
  cadastro: string;
  automacao: string;
}

/**
 * One nozzle seen from both sides. With a register entry, the pump, tank, fuel and price at the
 * top level are the register's; without one they are the pumps'.
 */
export interface NozzleRow {
  numero: number;
  numBomba: string;
  numTanque: string;
  combustivel: string;
  preco: number;
  cadastro: BicoJson | null;
  automacao: { bomba: string; tanque: string; produto: string; preco: number } | null;
  divergencias: Difference[];
  situacao: "novo" | "so-cadastro" | "cadastrado" | "divergente";
  /**
   * Starts true for a nozzle that the register lacks and false for one it has. An unticked new
   * nozzle drops out of the later steps; a ticked registered one takes over the values in
   * divergencias.
   */
  aplicar: boolean;
}

interface NewFuel {
  nome: string;
  codigoAnp: string;
  codigoAnpDescricao: string;
  preco: number;
}

/**
 * A tank of the register, or one still to be written when cadastro is null. In the second case an
 * empty produtoId means that the fuel must come from novo.
 */
export interface TankPlan {
  numero: string;
  cadastro: TanqueJson | null;
  produtoId: string;
  produtoNome: string;
  capacidade: number;
  novo?: NewFuel;
}

export interface PriceDifference {
  produto: Fuel;
  precoCadastro: number;
  precoBomba: number;
  aplicar: boolean;
}

/**
 * The tipo decides the shape of dados, so the switch in executaAcoes gets the right type in each
 * case. The chave of a fuel is its normalised name, under which later steps find the created
 * record.
 */
export type Action = { descricao: string } & (
  | { tipo: "combustivel"; dados: NewFuel; chave: string }
  | { tipo: "preco"; dados: PriceDifference }
  | { tipo: "tanque"; dados: TankPlan }
  | { tipo: "bomba"; dados: { numero: string; modelo: string } }
  | { tipo: "bico" | "bico-altera"; dados: NozzleRow }
);

/**
 * The writes that executaAcoes needs, passed in so that it can run against fakes. The result of
 * combustivel is used, because tanks and nozzles that follow need the new fuel's id; the other
 * results are ignored.
 */
export interface Writer {
  combustivel: (fuel: NewFuel) => Promise<Fuel>;
  preco: (id: string, price: number) => Promise<unknown>;
  tanque: (tank: {
    numero: number;
    nome: string;
    produtoId: string;
    produtoNome: string;
    capacidade: number;
  }) => Promise<unknown>;
  bomba: (pump: { numero: string; modelo: string }) => Promise<unknown>;
  bico: (nozzle: {
    numero: number;
    modelo: string;
    numBomba: string;
    numTanque: string;
    produtoId: string;
    produtoNome: string;
    tipoPreco: string;
  }) => Promise<unknown>;
  alteraBico: (nozzle: BicoJson) => Promise<unknown>;
}

/**
 * Brings numbers and texts to one form: 1 and " 1" both become "1", null becomes "". Leading zeros
 * stay, so "01" and "1" remain different keys.
 */
const trimmed = (value: unknown): string => String(value ?? "").trim();
/** "Óleo diesel  s10" and "OLEO DIESEL S10" are one fuel. */
const nameKey = (name: unknown): string =>
  String(name ?? "")
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(/\s+/g, " ")
    .trim()
    .toUpperCase();
/**
 * Prices count as different from half a thousandth on. The 1e-9 keeps a gap of exactly 0.0005 from
 * being lost to floating-point error: 6.0004 equals 6, 6.001 does not.
 */
const differs = (a: unknown, b: unknown): boolean => Math.abs(toNumber(a) - toNumber(b)) >= 0.0005 - 1e-9;

export const formataPrecoLitro = (value: unknown): string =>
  toNumber(value).toLocaleString("pt-BR", {
    style: "currency",
    currency: "BRL",
    minimumFractionDigits: 3,
    maximumFractionDigits: 3,
  });

/** The rows that count, with what the user took over from the pumps. */
const effective = (rows: readonly NozzleRow[]): NozzleRow[] =>
  rows
    .filter((row) => row.cadastro || row.aplicar)
    .map((row) =>
      row.cadastro && row.aplicar
        ? { ...row, ...Object.fromEntries(row.divergencias.map(({ campo, automacao }) => [campo, automacao])) }
        : row,
    );

/**
 * Merges both lists by nozzle number and gives one row per number in ascending order, whichever
 * side knows it.
 */
export function comparaBicosDaPista(registered: readonly BicoJson[], live: readonly BicoPistaJson[]): NozzleRow[] {
  const entries = new Map<number, { cadastro: BicoJson | null; nozzle: BicoPistaJson | null }>();
  for (const cadastro of registered) entries.set(Number(cadastro.numero), { cadastro, nozzle: null });
  for (const nozzle of live) {
    const numero = Number(nozzle.numero);
    // Zero or an unreadable number is skipped. The register entry found earlier is carried over,
    // so the register has to be loaded first; a repeated live number keeps the last reading.
    if (numero) entries.set(numero, { cadastro: entries.get(numero)?.cadastro ?? null, nozzle });
  }
  return [...entries]
    .sort(([a], [b]) => a - b)
    .map(([numero, { cadastro, nozzle }]): NozzleRow => {
      const automacao = nozzle && {
        bomba: trimmed(nozzle.bomba),
        tanque: trimmed(nozzle.tanque),
        produto: trimmed(nozzle.produto),
        preco: toNumber(nozzle.preco),
      };
      const [numBomba, numTanque] = cadastro
        ? [trimmed(cadastro.numBomba), trimmed(cadastro.numTanque)]
        : [automacao?.bomba ?? "", automacao?.tanque ?? ""];
      const candidates: Difference[] =
        cadastro && automacao
          ? [
              { campo: "numBomba", rotulo: "bomba", cadastro: numBomba, automacao: automacao.bomba },
              { campo: "numTanque", rotulo: "tanque", cadastro: numTanque, automacao: automacao.tanque },
            ]
          : [];
      // A value that the pumps do not tell is no difference. Without this check, ticking the row
      // would put a blank over the registered pump or tank.
      const divergencias = candidates.filter((one) => one.automacao && one.automacao !== one.cadastro);
      return {
        numero,
        numBomba,
        numTanque,
        combustivel: cadastro ? trimmed(cadastro.produtoNome) : (automacao?.produto ?? ""),
        preco: toNumber(cadastro ? cadastro.preco : automacao?.preco),
        cadastro,
        automacao,
        divergencias,
        situacao: !cadastro ? "novo" : !automacao ? "so-cadastro" : divergencias.length ? "divergente" : "cadastrado",
        aplicar: !cadastro,
      };
    });
}

/**
 * Lists the registered tanks plus those that the counting nozzles refer to, sorted by number.
 * Passing the previous plan as before keeps what was already chosen for new tanks when the rows
 * change.
 */
export function planejaTanques(
  rows: readonly NozzleRow[],
  registered: readonly TanqueJson[],
  fuels: readonly Fuel[],
  before: Record<string, TankPlan> = {},
  live: readonly TanquePistaJson[] = [],
): TankPlan[] {
  const plan = new Map<string, TankPlan>();
  for (const cadastro of registered) {
    const numero = trimmed(cadastro.numero);
    plan.set(numero, {
      numero,
      cadastro,
      produtoId: cadastro.produtoId ?? "",
      produtoNome: cadastro.produtoNome ?? "",
      capacidade: toNumber(cadastro.capacidade),
    });
  }
  const wanted = effective(rows);
  // Registered nozzles go first because the first row to name a tank settles its fuel, and a
  // product id from the register is surer than a match by name.
  for (const row of [...wanted.filter(({ cadastro }) => cadastro), ...wanted.filter(({ cadastro }) => !cadastro)]) {
    const numero = trimmed(row.numTanque);
    if (!numero || plan.has(numero)) continue;
    const known = before[numero];
    // The same object is put back, edits included. A former entry that came from the register is
    // not reused; the tank is then planned afresh.
    if (known && !known.cadastro) {
      plan.set(numero, known);
      continue;
    }
    const name = row.automacao?.produto || row.combustivel;
    // The register's own product wins. Otherwise the name decides, so "OLEO DIESEL S10" finds
    // "Óleo diesel  S10"; with no match produtoId stays empty and a fuel has to be chosen or
    // created.
    const own = row.cadastro?.produtoId
      ? { id: row.cadastro.produtoId, nome: row.cadastro.produtoNome }
      : fuels.find(({ nome }) => nameKey(nome) === nameKey(name));
    const capacity = live.find((tank) => trimmed(tank.numero) === numero)?.capacidade;
    // The proposal in novo is filled in even when a fuel was found, but it counts only while
    // produtoId is empty. Its ANP code starts blank, so it does not pass validaCombustiveisNovos
    // until completed.
    plan.set(numero, {
      numero,
      cadastro: null,
      produtoId: own?.id ?? "",
      produtoNome: own?.nome ?? "",
      capacidade: toNumber(capacity),
      novo: { nome: nameKey(name), codigoAnp: "", codigoAnpDescricao: "", preco: row.preco },
    });
  }
  return [...plan.values()].sort((a, b) => Number(a.numero) - Number(b.numero));
}

/**
 * Gives at most one difference per fuel, taken from the first row whose pump price departs from
 * the product's price.
 */
export function diferencasDePreco(
  rows: readonly NozzleRow[],
  plan: readonly TankPlan[],
  fuels: readonly Fuel[],
): PriceDifference[] {
  const found = new Map<string, PriceDifference>();
  for (const row of effective(rows)) {
    // The price belongs to what the pump draws by now, whatever the register still says of the nozzle.
    const tank = row.automacao?.tanque || trimmed(row.numTanque);
    // A nozzle that now draws from another tank must not fall back to its registered fuel, or the
    // new fuel's price would be offered for the old product.
    const isMoved = tank !== trimmed(row.cadastro?.numTanque);
    const id = plan.find(({ numero }) => numero === tank)?.produtoId || (isMoved ? undefined : row.cadastro?.produtoId);
    const produto = fuels.find((fuel) => fuel.id === id);
    const precoBomba = row.automacao?.preco ?? 0;
    // A nozzle without a live reading has price 0 here and is passed over, as is a tank whose fuel
    // is not known yet.
    if (!produto || precoBomba <= 0 || found.has(produto.id!) || !differs(precoBomba, produto.valorUnitario)) continue;
    found.set(produto.id!, { produto, precoCadastro: toNumber(produto.valorUnitario), precoBomba, aplicar: false });
  }
  return [...found.values()];
}

const isModel = (modelo: string) => modelo.trim().length >= 2 && modelo.trim().length <= 20;

/**
 * Returns the messages to show, and an empty list when nothing stands in the way. Rows that were
 * not taken over are not checked.
 */
export function validaBicos(rows: readonly NozzleRow[], modelo: string): string[] {
  const seen = new Set<number>();
  const wanted = effective(rows);
  const faults = wanted.flatMap(({ numero, cadastro, numBomba, numTanque }) => {
    const own: string[] = [];
    // Written as a negation so that NaN is caught along with zero and negative numbers.
    if (!(numero > 0)) own.push("Há bico sem número.");
    else if (seen.has(numero)) own.push(`O bico ${numero} aparece duas vezes.`);
    seen.add(numero);
    // Asked of new nozzles alone; a registered one may go on with a gap in its pump or tank.
    if (!cadastro && (!trimmed(numBomba) || !trimmed(numTanque)))
      own.push(`Informe a bomba e o tanque do bico ${numero || ""}.`);
    return own;
  });
  // The model is written with new pumps and new nozzles, so it is not demanded when registered
  // nozzles are merely changed.
  return wanted.some(({ cadastro }) => !cadastro) && !isModel(modelo)
    ? [...faults, "Informe o modelo das bombas (de 2 a 20 caracteres)."]
    : faults;
}

/**
 * A new fuel needs a name, an ANP code of exactly nine digits and a price above zero.
 */
const isWhole = ({ nome, codigoAnp, preco }: NewFuel) =>
  Boolean(nome.trim()) && /^\d{9}$/.test(codigoAnp.trim()) && toNumber(preco) > 0;

export const validaCombustiveisNovos = (plan: readonly TankPlan[]): string[] =>
  plan
    .filter(({ cadastro, produtoId, novo }) => !cadastro && !produtoId && !(novo && isWhole(novo)))
    .map(
      ({ numero }) =>
        `Tanque ${numero}: escolha o combustível do cadastro ou informe nome, código ANP e preço do novo.`,
    );

interface Wanted {
  bicos: readonly NozzleRow[];
  tanques: readonly TankPlan[];
  precos: readonly PriceDifference[];
  bombasCadastro: readonly BombaJson[];
  modelo: string;
}

/**
 * Turns the choices into a flat list of steps without writing anything. The descriptions serve as
 * the text shown for a step and as the start of its error message.
 */
export function montaAcoes({ bicos, tanques, precos, bombasCadastro, modelo }: Wanted): Action[] {
  const rows = effective(bicos);
  const missing = tanques.filter(({ cadastro }) => !cadastro);
  const fresh = new Map<string, NewFuel>();
  // Two tanks that name the same new fuel, say "gnv" and "GNV", lead to one creation. The first
  // tank's code and price are the ones used.
  for (const { produtoId, novo } of missing)
    if (!produtoId && novo && !fresh.has(nameKey(novo.nome))) fresh.set(nameKey(novo.nome), novo);
  const known = new Set(bombasCadastro.map(({ numero }) => trimmed(numero)));
  // A set, so that nozzles 4 and 5 on pump 01 ask for that pump once.
  const pumps = new Set(
    rows
      .filter(({ cadastro }) => !cadastro)
      .map(({ numBomba }) => trimmed(numBomba))
      .filter((numero) => numero && !known.has(numero)),
  );
  // The order carries the dependencies: fuels come before the tanks and nozzles that need their
  // ids, and tanks and pumps before the nozzles that refer to them.
  return [
    ...[...fresh].map(([chave, dados]): Action => ({
      tipo: "combustivel",
      chave,
      dados,
      descricao: `Cadastrar o combustível ${chave} a ${formataPrecoLitro(dados.preco)} / L`,
    })),
    ...precos
      .filter(({ aplicar }) => aplicar)
      .map((dados): Action => ({
        tipo: "preco",
        dados,
        descricao: `Atualizar o preço de ${dados.produto.nome} para ${formataPrecoLitro(dados.precoBomba)} / L`,
      })),
    ...missing.map((dados): Action => ({ tipo: "tanque", dados, descricao: `Cadastrar o tanque ${dados.numero}` })),
    ...[...pumps].map((numero): Action => ({
      tipo: "bomba",
      dados: { numero, modelo: modelo.trim() },
      descricao: `Cadastrar a bomba ${numero}`,
    })),
    ...rows.flatMap((row): Action[] => {
      // Unticked new nozzles were already dropped by effective, so what arrives here without a
      // register entry is to be created.
      if (!row.cadastro)
        return [
          {
            tipo: "bico",
            dados: row,
            descricao: `Cadastrar o bico ${row.numero} (bomba ${row.numBomba}, tanque ${row.numTanque})`,
          },
        ];
      if (!row.aplicar || !row.divergencias.length) return [];
      // The old values are read from divergencias, because effective has already replaced numBomba
      // and numTanque in the row itself.
      const changes = row.divergencias
        .map(({ rotulo, cadastro, automacao }) => `${rotulo} ${cadastro} → ${automacao}`)
        .join(", ");
      return [{ tipo: "bico-altera", dados: row, descricao: `Alterar o bico ${row.numero}: ${changes}` }];
    }),
  ];
}

/** One after the other; the first failure ends the run, and what was written stays. */
export async function executaAcoes(
  { acoes, tanques, modelo }: { acoes: readonly Action[]; tanques: readonly TankPlan[]; modelo: string },
  writer: Writer,
  onDone: (position: number) => void = () => undefined,
): Promise<void> {
  // Fuels created during this run, by normalised name. It starts empty, so a repeated run needs
  // the creation step in its list again or a produtoId in the plan.
  const made = new Map<string, Fuel>();
  // Finds the fuel of a tank: the product chosen in the plan, else the one created in this run for
  // a tank not yet registered. It throws when there is neither, before the step's write is sent.
  const fuelOf = (given: unknown): { produtoId: string; produtoNome: string } => {
    const numero = trimmed(given);
    const plan = tanques.find((tank) => trimmed(tank.numero) === numero);
    if (plan?.produtoId) return { produtoId: plan.produtoId, produtoNome: plan.produtoNome };
    const fuel = plan && !plan.cadastro ? made.get(nameKey(plan.novo?.nome)) : undefined;
    if (!fuel?.id) throw new Error(`o tanque ${numero} está sem combustível`);
    return { produtoId: fuel.id, produtoNome: fuel.nome ?? "" };
  };
  const run = async (action: Action): Promise<void> => {
    switch (action.tipo) {
      case "combustivel":
        made.set(action.chave, await writer.combustivel(action.dados));
        return;
      case "preco":
        await writer.preco(action.dados.produto.id!, action.dados.precoBomba);
        return;
      case "tanque": {
        const fuel = fuelOf(action.dados.numero);
        // Pads the number to two digits and cuts the whole at 60 characters: tank 8 with GNV
        // becomes "TANQUE 08 GNV".
        const nome = `TANQUE ${trimmed(action.dados.numero).padStart(2, "0")} ${fuel.produtoNome}`.slice(0, 60);
        await writer.tanque({
          numero: Number(action.dados.numero),
          nome,
          ...fuel,
          capacidade: toNumber(action.dados.capacidade),
        });
        return;
      }
      case "bomba":
        await writer.bomba(action.dados);
        return;
      case "bico": {
        const { numero, numBomba, numTanque } = action.dados;
        await writer.bico({
          numero: Number(numero),
          modelo: modelo.trim(),
          numBomba: trimmed(numBomba),
          numTanque: trimmed(numTanque),
          ...fuelOf(numTanque),
          tipoPreco: "avista",
        });
        return;
      }
      case "bico-altera": {
        const { cadastro, numBomba, numTanque } = action.dados;
        // The fuel follows the tank. When only the pump changes, the spread of false adds nothing
        // and the registered product stays, so no tank lookup can fail.
        const isMoved = trimmed(numTanque) !== trimmed(cadastro!.numTanque);
        // The whole register entry is sent along, with the changed fields laid over it, so its
        // other values are not lost from the request.
        await writer.alteraBico({
          ...cadastro,
          numBomba: trimmed(numBomba),
          numTanque: trimmed(numTanque),
          ...(isMoved && fuelOf(numTanque)),
        });
      }
    }
  };
  for (const [position, action] of acoes.entries()) {
    try {
      await run(action);
    } catch (error) {
      // The step's description goes in front, as in "Cadastrar o bico 5 (bomba 01, tanque 8): O
      // número já existe.", and the original error stays reachable as cause.
      throw Object.assign(new Error(`${action.descricao}: ${getErrorMessage(error, String(error))}`), { cause: error });
    }
    // Reached only after a successful write, so the positions reported tell how far the run came.
    onDone(position);
  }
}
