// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { AxiosError } from "axios";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { useConfirmStore } from "@/core/stores/confirm";
import { useNoticeStore } from "@/core/stores/notice";
import { httpClient } from "@/core/services/http";
import CpfCnpj from "./CpfCnpj.vue";
import { toCompanyRecord } from "./lookup";

/**
 * Both numbers have correct check digits; with a wrong one, documentKind would not take them for a
 * CNPJ.
 */
const CNPJ = "12345678000195";
const OTHER = "11222333000181";
const answer = (name: string) => ({ data: { razao_social: name, estabelecimento: {} } });
/**
 * It has to be a real AxiosError, since lookupCnpj reads the body only of those. The status sits
 * in the body as well, because that is where the lookup takes it from.
 */
const refusal = (status: number, detalhes?: string) =>
  Object.assign(new AxiosError("falhou"), { response: { data: { status, detalhes } } });

describe("company record", () => {
  it("takes names, address, telephones, activities and partners", () => {
    const record = toCompanyRecord(
      {
        razao_social: "SERRA LTDA",
        simples: { simples: "Sim", mei: "Não" },
        socios: [{ nome: "ANA", qualificacao_socio: { descricao: "Sócia" } }],
        estabelecimento: {
          cnpj: CNPJ,
          nome_fantasia: "SERRA",
          tipo_logradouro: "RUA",
          logradouro: "DAS FLORES",
          cidade: { nome: "Campinas", ibge_id: 3509502 },
          estado: { sigla: "SP" },
          ddd1: "19",
          telefone1: "32215500",
          ddd2: "19",
          inscricoes_estaduais: [{ inscricao_estadual: "123" }],
          atividade_principal: { id: "4712100", descricao: "Comércio" },
        },
      },
      CNPJ,
    );
    // The second telephone has an area code but no number, and so must come out empty instead of
    // as "19". The numeric city code becomes a text.
    expect(record).toMatchObject({
      nome: "SERRA LTDA",
      nome2: "SERRA",
      regime: "Simples Nacional",
      simples: true,
      ie: "123",
      endereco: "RUA DAS FLORES",
      cidadeCodigo: "3509502",
      telefone1: "1932215500",
      telefone2: "",
      cnaePrincipal: { codigo: "4712100", nome: "Comércio" },
      socios: [{ nome: "ANA", qualificacao: "Sócia" }],
    });
  });

  // The CNPJ comes from the second argument when the answer has none, and the missing branches end
  // as empty texts and lists instead of an exception.
  it("is complete without an establishment", () => {
    expect(toCompanyRecord({ razao_social: "X", simples: { mei: "Sim" } }, CNPJ)).toMatchObject({
      cnpj: CNPJ,
      nome: "X",
      regime: "MEI",
      cidadeCodigo: "",
      cnaePrincipal: { codigo: "", nome: "" },
      cnaeSecundarios: [],
    });
    expect(toCompanyRecord({}, CNPJ)).toMatchObject({ regime: "", simples: false });
  });
});

describe("CPF/CNPJ field", () => {
  // The spy stands in for the network in all tests of this group, so each one counts its own
  // requests after the reset.
  const get = vi.spyOn(httpClient, "get");
  beforeEach(() => {
    setActivePinia(createPinia());
    get.mockReset();
  });
  // Typing resolves only after the pending promises have run, so a mocked answer has already
  // reached the field when the test goes on.
  const open = (props = {}) => {
    const field = mount(CpfCnpj, { props });
    return { field, type: (text: string) => field.find("input").setValue(text).then(flushPromises) };
  };

  it("tells a CPF, and asks nothing for it", async () => {
    const { field, type } = open();
    await type("123.456.789-09");
    expect(field.emitted("update:modelValue")).toEqual([["12345678909"]]);
    expect([field.emitted("isCpf"), field.emitted("isCnpj")]).toEqual([[[true]], [[false]]]);
    expect(get).not.toHaveBeenCalled();
  });

  it("looks a company up once, with and without punctuation", async () => {
    get.mockResolvedValue(answer("SERRA LTDA"));
    const { field, type } = open();
    await type("12.345.678/0001-95");
    // The incomplete number in between makes the third input a change again. Still there is one
    // request and one event, so the answer must not be handed over twice for the same company.
    await type("12.345.678/0001-9");
    await type(CNPJ);
    expect(get).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(CNPJ), expect.anything());
    expect(field.emitted("dados")).toEqual([[expect.objectContaining({ nome: "SERRA LTDA" })]]);
  });

  it("starts afresh with another record: the same company is asked for again", async () => {
    get.mockResolvedValue(answer("SERRA LTDA"));
    const { field, type } = open();
    await type(CNPJ);
    await field.setProps({ modelValue: CNPJ });
    // Emptying the model from outside stands for a change of record. The field must then forget
    // the company it has looked up, hence two events for the same number.
    await field.setProps({ modelValue: "" });
    expect(field.find("input").element.value).toBe("");
    await type(CNPJ);
    expect(field.emitted("dados")).toHaveLength(2);
  });

  // The last text has one digit too many: the first 14 are kept and the 7 at the end is dropped.
  it.each(["\t12.345.678/0001-95 ", "CNPJ: 12.345.678/0001-95", "12.345.678/0001-957"])(
    "takes the CNPJ out of the pasted %o",
    async (text) => {
      get.mockResolvedValue(answer("SERRA LTDA"));
      const { field, type } = open();
      await type(text);
      expect(field.emitted("update:modelValue")).toEqual([[CNPJ]]);
      expect(field.find("input").element.value).toBe("12.345.678/0001-95");
    },
  );

  it("drops the answer for a CNPJ that was replaced", async () => {
    let late!: (value: object) => void;
    // The first request stays open until late() is called, while the second is answered at once.
    // The first answer thus arrives last and must not overwrite the second company.
    get.mockReturnValueOnce(new Promise((resolve) => (late = resolve))).mockResolvedValueOnce(answer("SEGUNDA"));
    const { field, type } = open();
    await type(CNPJ);
    await type(OTHER);
    late(answer("PRIMEIRA"));
    await flushPromises();
    expect(field.emitted("dados")).toEqual([[expect.objectContaining({ nome: "SEGUNDA" })]]);
  });

  // The number after the message is how many requests two entries of the same CNPJ cause. A 404 is
  // a final answer and is remembered; it also hands over a record with nothing but the CNPJ. Other
  // failures may pass, so they are not remembered.
  it.each([
    [
      "does not ask again for an unknown company",
      404,
      "Não encontrado",
      1,
      { "nao-encontrado": [[true]], dados: [[{ cnpj: CNPJ }]] },
    ],
    ["asks again after another failure", 500, "Fora do ar", 2, { error: [["Fora do ar"], ["Fora do ar"]] }],
    ["asks again after no answer", 500, undefined, 2, {}],
  ])("%s", async (_, status, detalhes, calls, events) => {
    get.mockRejectedValue(refusal(status, detalhes));
    const { field, type } = open();
    await type(CNPJ);
    await type(CNPJ.slice(0, -1));
    await type(CNPJ);
    expect(get).toHaveBeenCalledTimes(calls);
    expect(field.emitted()).toMatchObject(events);
    // Only the 404 may produce a record, and only one, although the number was entered twice.
    expect(field.emitted("dados") ?? []).toHaveLength(status === 404 ? 1 : 0);
  });

  it("says so when the service's limit is reached", async () => {
    get.mockRejectedValue(refusal(429, "limite"));
    await open().type(CNPJ);
    expect(useNoticeStore().notices).toMatchObject([
      { message: expect.stringContaining("máximo de 3 consultas"), time: 5000 },
    ]);
  });

  // A refusal discards the offer but not the answer: entering the CNPJ again brings the question
  // back without a second request.
  it("hands the company over once the user has agreed", async () => {
    get.mockResolvedValue(answer("SERRA LTDA"));
    const { field, type } = open({ showConfirmationOnFound: true });
    const question = useConfirmStore();
    await type(CNPJ);
    question.settle("cancel");
    await flushPromises();
    expect(field.emitted("dados")).toBeUndefined();
    await type(CNPJ.slice(0, -1));
    await type(CNPJ);
    question.settle("confirm");
    await flushPromises();
    expect(field.emitted("dados")).toHaveLength(1);
    expect(get).toHaveBeenCalledTimes(1);
  });
});
