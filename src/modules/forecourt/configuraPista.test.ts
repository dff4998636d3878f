/*
 * Runs the forecourt import through its pure steps and then through the writes, with a register of
 * three nozzles, two fuels and five live entries shared by the cases. Rows from the comparison
 * feed the tank plan, rows and plan feed the price check and the action list, and that list goes
 * to a fake writer. The fixtures differ on purpose in spaces, accents and thousandths, so that the
 * expected values pin down how texts and prices are matched.
 */
import { expect, it, vi } from "vitest";
import {
  comparaBicosDaPista,
  diferencasDePreco,
  executaAcoes,
  formataPrecoLitro,
  montaAcoes,
  planejaTanques,
  validaBicos,
  validaCombustiveisNovos,
  type Writer,
} from "./configuraPista";

const registered = [
  { id: "b1", numero: 1, numBomba: "1", numTanque: "1", produtoId: "g", produtoNome: "Gasolina", preco: 6 },
  { id: "b3", numero: 3, numBomba: " 1", numTanque: "4", produtoId: "g", produtoNome: "Gasolina", preco: 6 },
  { id: "b9", numero: 9, numBomba: "2", numTanque: "1", produtoId: "g", produtoNome: "Gasolina", preco: 6 },
];
const fuels = [
  { id: "g", nome: "Gasolina", valorUnitario: 6 },
  { id: "d", nome: "Óleo diesel  S10", valorUnitario: 5.899 },
];
const live = [
  { numero: 1, bomba: "1", tanque: "", produto: "GASOLINA", preco: 6.0004 },
  { numero: 3, bomba: "2", tanque: "5", produto: "GASOLINA", preco: 6.001 },
  { numero: 0, bomba: "7" },
  { numero: 4, bomba: "01", tanque: "7", produto: "OLEO DIESEL S10", preco: 5.899 },
  { numero: 5, bomba: "01", tanque: "8", produto: "GNV", preco: 4 },
];

const rows = () => comparaBicosDaPista(registered, live);

// Nozzle 1 stays "cadastrado" although its live tank is empty, since a blank from the pumps is no
// difference. The live entry numbered 0 yields no row.
it("compares the register with the pumps by the nozzle's number", () => {
  expect(rows().map(({ numero, situacao, aplicar }) => [numero, situacao, aplicar])).toEqual([
    [1, "cadastrado", false],
    [3, "divergente", false],
    [4, "novo", true],
    [5, "novo", true],
    [9, "so-cadastro", false],
  ]);
});

it("plans tanks, prices and steps in their order", () => {
  // Ticking row 3 takes over pump 2 and tank 5, which is why tank 5 enters the plan and tank 4
  // does not.
  const own = rows().map((row) => (row.numero === 3 ? { ...row, aplicar: true } : row));
  const plan = planejaTanques(own, [{ numero: 1, produtoId: "g", produtoNome: "Gasolina" }], fuels, {}, [
    { numero: "7", capacidade: 15000 },
  ]);
  expect(plan.map(({ numero, produtoId, capacidade }) => [numero, produtoId, capacidade])).toEqual([
    ["1", "g", 0],
    ["5", "g", 0],
    ["7", "d", 15000],
    ["8", "", 0],
  ]);
  // Nozzle 1 reads 6.0004 against 6 and counts as equal; nozzle 3 reads 6.001 and is reported.
  expect(diferencasDePreco(own, plan, fuels).map(({ produto, precoBomba }) => [produto.id, precoBomba])).toEqual([
    ["g", 6.001],
  ]);
  expect(validaBicos(own, " x ")).toEqual(["Informe o modelo das bombas (de 2 a 20 caracteres)."]);
  expect(validaCombustiveisNovos(plan)).toEqual([expect.stringMatching(/^Tanque 8: escolha/)]);
  plan[3]!.novo = { nome: "GNV", codigoAnp: "220101001", codigoAnpDescricao: "", preco: 4 };
  const acoes = montaAcoes({
    bicos: own,
    tanques: plan,
    precos: [],
    bombasCadastro: [{ numero: "1" }],
    modelo: "Dupla",
  });
  // The currency format puts a no-break space after R$, so whitespace is made plain before
  // comparing. Pump "01" is listed although "1" is registered, as the numbers are compared as
  // text.
  expect(acoes.map(({ descricao }) => descricao.replace(/\s/g, " "))).toEqual([
    "Cadastrar o combustível GNV a R$ 4,000 / L",
    "Cadastrar o tanque 5",
    "Cadastrar o tanque 7",
    "Cadastrar o tanque 8",
    "Cadastrar a bomba 01",
    "Alterar o bico 3: bomba 1 → 2, tanque 4 → 5",
    "Cadastrar o bico 4 (bomba 01, tanque 7)",
    "Cadastrar o bico 5 (bomba 01, tanque 8)",
  ]);
});

it("takes a pump's price for the fuel that it draws by now", () => {
  const tanks = [
    { numero: 1, produtoId: "g", produtoNome: "Gasolina" },
    { numero: 2, produtoId: "d", produtoNome: "Diesel" },
  ];
  const offered = (preco: number) => {
    // The register still says tank 1, the pump says tank 2, and the row is not ticked. The price
    // is nevertheless held against the diesel's 5.899, not the gasoline's 6.
    const rows = comparaBicosDaPista([registered[0]!], [{ numero: 1, bomba: "1", tanque: "2", preco }]);
    return diferencasDePreco(rows, planejaTanques(rows, tanks, fuels), fuels).map(({ produto }) => produto.id);
  };
  expect([offered(5.899), offered(5.999)]).toEqual([[], ["d"]]);
});

it("stops at the first failure and tells what was written", async () => {
  const plan = planejaTanques(rows(), [], fuels);
  for (const tank of plan)
    if (!tank.produtoId) tank.novo = { nome: "gnv", codigoAnp: "220101001", codigoAnpDescricao: "", preco: 4 };
  const acoes = montaAcoes({ bicos: rows(), tanques: plan, precos: [], bombasCadastro: [], modelo: "Dupla" });
  // No price and no nozzle change is in this list, so the fake can do without those two functions.
  const writer = {
    combustivel: vi.fn(async () => ({ id: "novo", nome: "GNV" })),
    tanque: vi.fn(),
    bomba: vi.fn(),
    bico: vi.fn().mockResolvedValueOnce({}).mockRejectedValue(new Error("O número já existe.")),
  } as unknown as Writer;
  const done: number[] = [];
  await expect(
    executaAcoes({ acoes, tanques: plan, modelo: " Dupla " }, writer, (position) => done.push(position)),
  ).rejects.toThrow("Cadastrar o bico 5 (bomba 01, tanque 8): O número já existe.");
  // Eight actions are built: one fuel, four tanks, one pump and two nozzles. The last one fails,
  // so seven are reported as done.
  expect(done).toHaveLength(acoes.length - 1);
  expect(writer.tanque).toHaveBeenCalledWith(
    expect.objectContaining({ numero: 8, nome: "TANQUE 08 GNV", produtoId: "novo" }),
  );
  expect(writer.bico).toHaveBeenCalledWith(
    expect.objectContaining({ numero: 4, produtoId: "d", tipoPreco: "avista", modelo: "Dupla" }),
  );
  expect(formataPrecoLitro(undefined)).toMatch(/0,000$/);
});
