/*
 * Checks the plain functions behind the forecourt with fixed input and no screen or server. The
 * first half follows a fill-up from the board through merging and price checks to its label. The
 * second half covers what a sale notes of nozzle, vehicle and agreement, up to the consumption
 * between sales.
 */
import { expect, it } from "vitest";
import { buildBoard, cardTexts, confereValor, fillUpLabel, mergeFillUps, priceWarning, statusOf } from "./board";
import { descricaoDoBico, ehItemDaPista } from "./shared/itemDaPista";
import { limitesDoVeiculo, placaSemCadastro, textosDosLimites, validaVinculo } from "./shared/frotaPdv";
import { historicoDoVeiculo } from "./shared/historico";

const heard = { pareado: true, responde: true };
const silent = { pareado: true, responde: false };

it("joins register, pumps and fill-ups by the nozzle's number", () => {
  // Given to `buildBoard` as well, so that the age of the reservations is exact.
  const now = Date.now();
  const reserved = { situacao: "SITUACAO_EM_VENDA", numBico: 7 } as const;
  const board = buildBoard(
    [{ numero: 7, produtoNome: "Etanol", preco: 4, precoAvista: 4 }],
    [
      { numero: 12, preco: 5 },
      { numero: 7, preco: 5.89, estado: "ESTADO_BICO_LIVRE" },
    ],
    [
      { id: "a", numBico: 7, situacao: "SITUACAO_PENDENTE" },
      { ...reserved, id: "b", reservaEm: new Date(now).toISOString() },
      { ...reserved, id: "c", reservaEm: new Date(now - 121_000).toISOString() },
      { id: "d", numBico: 9 },
    ],
    heard,
    now,
  );
  // The pump's 5.89 wins over the registered 4, and nozzle 7 comes before 12 although the pumps
  // named 12 first. Fill-up "d" belongs to nozzle 9, which neither side knows, and is dropped.
  expect(board.map(({ numero, produto, preco, status }) => [numero, produto, preco, status])).toEqual([
    [7, "Etanol", 5.89, "aguardando"],
    [12, "Bico sem cadastro", 5, "sem-cadastro"],
  ]);
  // A reservation 121 seconds old has lapsed, so "c" waits again, while the fresh "b" stays in its
  // sale.
  expect([board[0]!.pendentes.map(({ id }) => id), board[0]!.emVenda.map(({ id }) => id)]).toEqual([["a", "c"], ["b"]]);
  expect(cardTexts(board[1]!).small).toBe("sem cadastro");
});

// The second row has the same nozzle as the first, but the program is silent: its last word about
// flowing fuel no longer counts, and the waiting fill-up does.
it.each([
  ["abastecendo", { estado: "ABASTECENDO", pendentes: [{}], cadastrado: true }, heard],
  ["aguardando", { estado: "ABASTECENDO", pendentes: [{}], cadastrado: true }, silent],
  ["sem-comunicacao", { estado: "LIVRE", pendentes: [], cadastrado: true }, silent],
  ["sem-comunicacao", { estado: "FALHA", pendentes: [], cadastrado: true }, heard],
  ["livre", { estado: null, pendentes: [], cadastrado: true }, { pareado: false, responde: false }],
  ["sem-cadastro", { estado: "LIVRE", pendentes: [], cadastrado: false }, heard],
])("a card is %s", (status, nozzle, agent) => expect(statusOf(nozzle, agent)).toBe(status));

it("of one fill-up the state that changed last counts, in whatever order the news come", () => {
  const at = (second: number) => ({ id: "a", updatedAt: `2026-01-01T10:00:0${second}Z` });
  // The newer state is a sale that is done, so nothing is left waiting.
  const sold = mergeFillUps(
    [{ ...at(1), situacao: "SITUACAO_EM_VENDA" }],
    [{ ...at(2), situacao: "SITUACAO_VENDIDO" }],
  );
  expect(sold).toEqual([]);
  // Here the news are a second older than what is known and must not free the reserved fill-up.
  expect(
    mergeFillUps([{ ...at(2), situacao: "SITUACAO_EM_VENDA" }], [{ ...at(1), situacao: "SITUACAO_PENDENTE" }])[0]!
      .situacao,
  ).toBe("SITUACAO_EM_VENDA");
});

it("an item comes to what the pump has shown, and a cent is no warning", () => {
  // 35.412 × 6.199 is 219.518988, rounded to 219.52; the pump showed 219.51, so the item needs a
  // cent of discount.
  expect(confereValor(35.412, 6.199, 219.51)).toEqual({ descontoValor: 0.01, acrescimoValor: 0 });
  const fillUp = (valorTotal: number) => ({ volume: 10, precoUnitario: 5, valorTotal });
  // The second value is a subtraction that leaves a tiny binary remainder, which must not turn one
  // cent into more.
  expect([50.01, 100.01 - 50].map((valor) => priceWarning([fillUp(valor)]))).toEqual(["", ""]);
  // Only the second is above, by two cents, so the text for a single fill-up names its figures.
  expect(priceWarning([fillUp(50), fillUp(50.02)])).toMatch(
    /^A bomba cobrou R\$\s50,02 por 10 L × R\$\s5,00\. O cupom/,
  );
  expect(priceWarning([fillUp(51), fillUp(52)])).toMatch(/^2 abastecimentos com valor/);
  // The hour is left open, since it depends on the time zone of the machine.
  expect(fillUpLabel({ numBico: 3, dataHora: "2026-01-01T13:05:00Z", volume: 20.5 })).toMatch(
    /^bico 3 01\/01 \d\d:05 · 20,5 L$/,
  );
});

it("items name their nozzle", () => {
  // An opening reading of 0 counts as unknown and is written as a question mark.
  expect(
    descricaoDoBico({
      postoNumBico: "3",
      postoNumBomba: "1",
      postoNumTanque: "2",
      postoEncerranteInicial: 0,
      postoEncerranteFinal: 1500.5,
    }),
  ).toBe("Bico 3 Bomba 1 Tanque 2 · Encerrante ? a 1.500,500");
  // The word "undefined" as text is no nozzle number either.
  expect([{}, { postoNumBico: "undefined" }].map(ehItemDaPista)).toEqual([false, false]);
});

it("a vehicle's limits come before its agreement's, and say what they are", () => {
  const agreement = { limiteLitrosAbastecimento: 50, limiteValorFatura: 900, ativo: true };
  // Zero and negative limits count as not set and fall back to the agreement's 50; a limit given
  // as text is read as a number.
  expect(
    [0, 30, -1, "40"].map(
      (limiteLitrosAbastecimento) =>
        limitesDoVeiculo({ limiteLitrosAbastecimento }, agreement).limiteLitrosAbastecimento,
    ),
  ).toEqual([50, 30, 50, 40]);
  expect(textosDosLimites({ limiteValorAbastecimento: 200 })).toEqual([
    expect.stringMatching(/^R\$\s200,00 por abastecimento$/),
  ]);
  expect(textosDosLimites(undefined, { limiteValorFatura: 10 })).toEqual([]);
});

it("tells why a vehicle can't be linked", () => {
  expect(validaVinculo({ veiculo: { pessoaNome: "Vale" }, km: 1 })).toEqual([
    "Vale não tem convênio: cadastre em Posto › Convênios de frota.",
  ]);
  // All reasons are told together, and an agreement not marked as active counts as inactive.
  expect(validaVinculo({ convenio: { exigeKm: true, exigeMotorista: true } })).toEqual([
    "O convênio de cliente está inativo.",
    "Informe o km do veículo.",
    "Informe o motorista.",
  ]);
  const known = (km: number) => validaVinculo({ convenio: { ativo: true }, veiculo: { ultimoKm: 800 }, km });
  // Zero is taken as not told, the same reading as last time is accepted, and only a lower one is
  // refused.
  expect([known(0), known(800), known(799)]).toEqual([
    [],
    [],
    ["O km informado (799) é menor que o último km do veículo (800)."],
  ]);
  // A plate is reported only while no vehicle is linked.
  expect([
    placaSemCadastro({ postoPlaca: "A" }, { postoVeiculoId: "1" }),
    placaSemCadastro({ postoPlaca: "A" }, {}),
    placaSemCadastro(),
  ]).toEqual(["", "A", ""]);
});

it("a vehicle's way on its fuel is told from sale to sale", () => {
  // The product without `codigoAnp` is no fuel, and its 3 units must stay out of the consumption.
  const sale = (day: number, postoKm: number, quantidade: number) => ({
    id: String(day),
    createdAt: `2026-01-0${day}T10:00:00Z`,
    postoKm,
    produtos: [{ codigoAnp: "1", quantidade }, { quantidade: 3 }],
  });
  const rows = historicoDoVeiculo([
    sale(2, 1500, 45),
    sale(1, 1000, 40),
    sale(3, 0, 10),
    sale(4, 1900, 10),
    sale(5, 1900, 10),
  ]);
  // Newest first, though given in another order. Sale 2 drove 1500 − 1000 = 500 km on 45 litres,
  // which is 11.11. The others stay null: 1 has none before it, 3 has no km, 4 follows a sale
  // without km, and 5 has not moved since 4.
  expect(rows.map(({ id, kmPorLitro }) => [id, kmPorLitro])).toEqual([
    ["5", null],
    ["4", null],
    ["3", null],
    ["2", 11.11],
    ["1", null],
  ]);
});
