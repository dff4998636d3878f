/*
 * Checks the messages that validaMdfe gives for a manifest that cannot be sent. One manifest
 * without complaints is the base; small helpers change a part of it and return the texts found. A
 * table pairs each change with the full list of texts expected, and a single assertion compares
 * them.
 */
import { describe, expect, it } from "vitest";
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { accessKeyDigit } from "../../../core/brazil/accessKey.ts";
import { validaMdfe } from "./manifestChecks.ts";

/**
 * Builds an access key whose check digit is right, so that a case about the model is not disturbed
 * by a wrong digit. The body has 6 + 14 + 2 + 21 = 43 characters, and the digit makes 44. Another
 * CNPJ must also have 14 characters to keep that length.
 */
const keyOf = (model: string, cnpj = "11444777000161") => {
  const body = `312612${cnpj}${model}001000000123112345678`;
  return body + accessKeyDigit(body);
};
/**
 * Common to the tractor and the trailers. The plate in small letters is deliberate input: the base
 * manifest must pass with it. The capacity of 0 passes for the tractor, while a trailer with 0 is
 * refused.
 */
const vehicle = {
  tracaoPlaca: "abc1d23",
  tracaoTara: 7500,
  tracaoCapacidadeKg: 0,
  tracaoCapacidadeM3: 0,
  tracaoTipoCarroceria: "00",
};
/**
 * Has to stay free of complaints, which the first row of the table checks. Only then does each
 * text in the other rows come from the change made there; a fault added here would show up in
 * nearly all of them.
 */
const good: MdfeJson = {
  serie: 1,
  tipoEmitente: 2,
  modalidade: 1,
  ufCarregamento: "MG",
  ufDescarregamento: "SP",
  codigoUnidade: "01",
  valorCarga: 1640,
  rodoviario: { ...vehicle, tracaoUf: "MG", tracaoTipoRodado: "01" },
  condutores: [{ nome: "Ana", cpf: "52998224725" }],
  carregamentos: [{ uf: "MG", municipio: "Belo Horizonte" }],
  descarregamentos: [
    { uf: "SP", municipio: "São Paulo", nfes: [{ chave: keyOf("55") }], ctes: [{ chave: keyOf("67") }] },
  ],
};
/**
 * The merge is shallow: a changed member replaces the whole one. That is why cases about one field
 * of the vehicle spread good.rodoviario first; otherwise the missing fields would add their own
 * complaints. Only the texts are returned, so section and field of an issue are not checked here.
 */
const said = (changes: MdfeJson) => validaMdfe({ ...good, ...changes }).map(({ text }) => text);
/**
 * Gives the tractor an owner with complete data, so that only the kind of carrier and the document
 * vary. What comes in "more" is spread last and can blank the defaults, as the case of an owner
 * with a registration alone does.
 */
const owner = (tipoTransportador: number, cnpj: string, more = {}) =>
  said({
    tipoTransportador,
    rodoviario: {
      ...good.rodoviario,
      rntrc: "12345678",
      tracaoProprietarioNome: "Dono",
      tracaoProprietarioCpfCnpj: cnpj,
      tracaoProprietarioRntrc: "12345678",
      ...more,
    },
  });
/**
 * Plates are numbered from 0 in each call: trailers(3) gives QNK9J70 to QNK9J72, and a further
 * trailers(1) gives QNK9J70 again. So in the case of four trailers the message about capacity
 * names QNK9J70, though it is the last one that has 0.
 */
const trailers = (count: number, more = {}) =>
  Array.from({ length: count }, (_, index) => ({
    ...vehicle,
    tracaoCapacidadeKg: 28000,
    tracaoPlaca: `QNK9J7${index}`,
    ...more,
  }));
/**
 * The base has no payment, so whatever is passed here is the whole of it.
 */
const payment = (pagamento: MdfeJson["pagamento"]) => said({ pagamento });
/**
 * Complete except for the way the payer's money is received. Each case adds that itself: a PIX key
 * alone is enough, while a key together with a bank is refused.
 */
const paid = {
  responsavelPagamentoNome: "X",
  responsavelPagamentoCpfCnpj: "11444777000161",
  formaPagamento: "0",
  valorContrato: 10,
  componentesPagamento: [{ tipo: "01" }],
};

describe("what keeps a manifest from being sent", () => {
  // Each row has a name, the texts found and the texts wanted. The helpers run while the table is
  // built, before any test starts, so an exception in validaMdfe stops the whole file and not one
  // case. toEqual compares complete lists: a missing text, an extra one or another order fails. A
  // new rule that also applies to the manifest of an existing row therefore needs its text added
  // there, at the place where validaMdfe puts it.
  it.each<[string, string[], string[]]>([
    ["nothing", said({}), []],
    ["a series that does not exist", said({ serie: 1000 }), ["Série do manifesto precisa ser de 1 a 999"]],
    [
      "a plate with a dash",
      said({ rodoviario: { ...good.rodoviario, tracaoPlaca: "ABC-1D23" } }),
      ['Placa do veículo de tração ("ABC-1D23") precisa ter 7 caracteres, só letras e números'],
    ],
    [
      "no tare",
      said({ rodoviario: { ...good.rodoviario, tracaoTara: 0 } }),
      ["Tara do veículo de tração não informada"],
    ],
    [
      "seven digits of tare",
      said({ rodoviario: { ...good.rodoviario, tracaoTara: 1_000_000 } }),
      ["Tara do veículo de tração precisa ser um número inteiro de até 6 dígitos"],
    ],
    [
      "an autonomous carrier with a company's document",
      owner(2, "11444777000161"),
      ["Transportador autônomo (TAC): o proprietário do veículo de tração precisa ser informado com CPF"],
    ],
    [
      "a company with a person's document",
      owner(1, "52998224725"),
      ["Transportador ETC/CTC: o proprietário do veículo de tração precisa ser informado com CNPJ"],
    ],
    ["a CNPJ with letters counts whole", owner(1, "12ABC34501DE35"), []],
    [
      "an owner with a registration alone",
      owner(0, "", { tracaoProprietarioNome: "", tracaoProprietarioRntrc: "", tracaoProprietarioIe: "123" }),
      [
        "Nome do proprietário do veículo de tração não informado",
        "CPF/CNPJ do proprietário do veículo de tração não informado",
        "RNTRC do proprietário do veículo de tração precisa ter 8 dígitos",
        "UF do proprietário do veículo de tração não informada (obrigatória junto com a IE)",
      ],
    ],
    [
      "a tractor alone",
      said({ rodoviario: { ...good.rodoviario, tracaoTipoRodado: "03" } }),
      ["Cavalo mecânico exige ao menos um reboque"],
    ],
    [
      "four trailers, one without capacity",
      said({ rodoviarioReboques: [...trailers(3), ...trailers(1, { tracaoCapacidadeKg: 0 })] }),
      ["O MDF-e aceita no máximo 3 reboques (4 informados)", "Capacidade em KG do reboque QNK9J70 não informada"],
    ],
    ["no driver", said({ condutores: [] }), ["Nenhum condutor informado"]],
    [
      "one driver twice, one with a wrong CPF",
      said({ condutores: [{ nome: "Ana", cpf: "52998224725" }, { nome: "Ana", cpf: "529.982.247-25" }, { cpf: "1" }] }),
      ["Condutor com CPF 52998224725 informado mais de uma vez", "Condutor sem nome", "CPF do condutor é inválido"],
    ],
    [
      "a place without state and documents",
      said({ descarregamentos: [{}] }),
      ["Descarregamento sem UF ou município", "Nenhuma NF-e ou CT-e vinculada em descarregamento sem município"],
    ],
    [
      "a key of another kind",
      said({ descarregamentos: [{ uf: "SP", municipio: "Santos", nfes: [{ chave: keyOf("65") }] }] }),
      [`A chave ${keyOf("65")} não é de NF-e`],
    ],
    [
      "a container without its number",
      said({
        descarregamentos: [
          {
            uf: "SP",
            municipio: "Santos",
            nfes: [
              {
                chave: keyOf("55"),
                unidadesTransporte: [
                  { tipo: "2", idUnidade: "QNK9J70", unidadesCarga: [{ tipo: "1", idUnidade: " " }] },
                ],
              },
            ],
          },
        ],
      }),
      [`Unidade de transporte ou de carga da NF-e ${keyOf("55")} sem tipo ou identificação`],
    ],
    [
      "states on the way within one state",
      said({ ufDescarregamento: "MG", percursos: [{ uf: "XX" }, { uf: "SP" }] }),
      ["Transporte dentro do mesmo estado não deve informar percurso"],
    ],
    [
      "a payer and nothing else",
      payment({ responsavelPagamentoNome: "X" }),
      [
        "CPF/CNPJ do responsável pelo pagamento não informado",
        "Forma de pagamento do frete não informada",
        "Valor total do contrato de frete não informado",
        "Informe ao menos um componente do pagamento do frete",
        "Informe como o responsável recebe o frete: banco e agência, ou a chave PIX",
      ],
    ],
    [
      "an advance of what is paid at once",
      payment({ ...paid, valorAdiantamento: 5, chavePix: "a@a" }),
      ["Adiantamento só pode ser informado em pagamento a prazo"],
    ],
    [
      "two ways to be paid",
      payment({ ...paid, chavePix: "a@a", numeroBanco: "001" }),
      ["Informe os dados bancários (banco e agência) OU a chave PIX, não os dois"],
    ],
    [
      "a carrier without insurance",
      said({ tipoEmitente: 1 }),
      ["Empresa de transporte precisa informar os dados do seguro"],
    ],
  ])("%s", (_what, found, wanted) => expect(found).toEqual(wanted));
});
