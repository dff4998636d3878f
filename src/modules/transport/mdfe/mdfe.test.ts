/*
 * Exercises the flows of the manifest screen against a real MdfeService whose call method is
 * replaced, so requests are answered by the test while the service's own handling of records still
 * runs. The helper open builds service, fake screen and flows together; a test then drives the
 * flows and checks the record, the requests or the notices. Notices are collected in one shared
 * array that is emptied before each test. Two tests at the end need none of this and check the
 * linking of documents and the drawing of cells directly.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { styleCell } from "./cells";
import { documentsAt, kindOfKey, linkDocument } from "./documents";
import { MdfeService } from "./MdfeService";
import { useMdfe } from "./useMdfe";

/**
 * Hoisted because vi.mock is moved above the imports, and its factory could not reach an ordinary
 * constant declared here.
 */
const notices = vi.hoisted(() => [] as { title: string; message: string }[]);
vi.mock("@/core/dialogs", () => ({
  $showMessage: (notice: { title: string; message: string }) => notices.push(notice),
  // Each question is answered with yes at once, which lets clonarMdfe go past its confirmation.
  $confirm: async () => "confirm",
}));

/**
 * Without a record the service starts on a new manifest; with one, that manifest is the open one.
 */
function open(record?: MdfeJson) {
  const service = new MdfeService();
  service.setRecord(record);
  // An empty object is the answer to every request until a test sets another one.
  const call = vi.spyOn(service, "call").mockResolvedValue({} as never);
  // Holds just the members that the flows call. The guard for unsaved changes always agrees, and
  // absorb simply runs the step it is given.
  const screen = {
    find: vi.fn(),
    // Resets the service's record only; the newRecord of the flows is not called from here.
    newRecord: async () => service.newRecord(),
    formDetail: { confirmLeaveIfPending: async () => true, absorb: async (step: () => unknown) => void (await step()) },
  };
  return {
    service,
    call,
    screen,
    flows: useMdfe(
      service,
      () => screen as never,
      async () => undefined,
    ),
  };
}

// The flows read the configuration store, which needs an active Pinia. The array is emptied in
// place because the mocked dialog keeps pushing to this same one.
beforeEach(() => {
  setActivePinia(createPinia());
  notices.length = 0;
});

describe("a manifest on the screen", () => {
  it("begins as the last one was, also where the server tells it late; what was chosen meanwhile stays", async () => {
    const { service, call, flows } = open();
    let answer!: (values: object) => void;
    // Keeps the resolver instead of answering, so the test decides when the defaults arrive.
    call.mockImplementation(() => new Promise((resolve) => (answer = resolve as never)) as never);
    const loading = flows.loadDefaults();
    // Begun while the defaults are still on their way, so the record first gets the fallback
    // values.
    flows.newRecord();
    service.record.ufCarregamento = "MG";
    answer({ tipoEmitente: 2, ufCarregamento: "SP" });
    await loading;
    // The type of issuer was untouched and takes the 2 of the answer; the state had been changed
    // to MG and is not overwritten by SP.
    expect(service.record).toMatchObject({ tipoEmitente: 2, ufCarregamento: "MG" });
  });

  it("takes each driver, place and component once", () => {
    const { service, flows } = open();
    const driver = (nome: string, cpf: string) => (
      Object.assign(flows.novoCondutor, { nome, cpf }),
      flows.adicionaCondutor()
    );
    driver("Ana", "529.982.247-25");
    // The same CPF without its punctuation, so it must be recognised as the same driver.
    driver("Ana", "52998224725");
    driver("Bia", "111");
    expect(service.record.condutores).toMatchObject([{ nome: "Ana", cpf: "52998224725" }]);
    const load = (uf: string) => (
      Object.assign(flows.novoCarregamento, { uf, municipio: "Bom Jesus" }),
      flows.adicionaCarregamento()
    );
    // The same town name in SC and in PI makes two places; only the second PI is a duplicate,
    // which leaves two.
    for (const uf of ["SC", "PI", "PI"]) load(uf);
    expect(service.record.carregamentos).toHaveLength(2);
    flows.adicionaComponente();
    Object.assign(flows.novoComponente, { tipo: "99", valor: 5 });
    flows.adicionaComponente();
    // The order follows the calls above: repeated driver, bad CPF, repeated place, then the
    // component without a description.
    expect(notices.map(({ title }) => title)).toEqual([
      "Condutor duplicado",
      "CPF inválido",
      "Carregamento duplicado",
      "Descrição obrigatória",
    ]);
  });

  it("looks a typed plate up, fills what is empty, and lets a late answer go", async () => {
    const { service, call, flows } = open();
    // One resolver for each request, in the order asked, so that answers can be given in another
    // order.
    const answers: ((answer: object) => void)[] = [];
    call.mockImplementation(() => new Promise((resolve) => answers.push(resolve as never)) as never);
    const first = flows.digitaPlaca("abc1d23");
    const second = flows.digitaPlaca("XYZ9A87");
    service.record.rodoviario!.tracaoUf = "RJ";
    // The second lookup is answered first, and the answer for the plate that was replaced comes
    // last and must change nothing.
    answers[1]!({ veiculo: { uf: "MG", tara: "7000" } });
    answers[0]!({ veiculo: { uf: "SP", tara: "1" } });
    await Promise.all([first, second]);
    // RJ was typed before the answer and wins over MG; the tare arrives as text and is stored as
    // the number 7000.
    expect(service.record.rodoviario).toMatchObject({ tracaoPlaca: "XYZ9A87", tracaoUf: "RJ", tracaoTara: 7000 });
    // The next truck brings its own data, and leaves what was typed.
    const third = flows.digitaPlaca("NEW1A11");
    answers[2]!({ veiculo: { uf: "MG", renavam: "9" } });
    await third;
    // The 7000 came from the previous truck's lookup, so it is cleared when the new answer has no
    // tare; the typed RJ stays.
    expect(service.record.rodoviario).toMatchObject({ tracaoUf: "RJ", tracaoRenavam: "9", tracaoTara: null });
    service.setRecord({ id: "1" });
    await flows.digitaPlaca("ABC1D23");
    // Three plates were looked up before; the one typed into the stored manifest adds no request.
    expect(call).toHaveBeenCalledTimes(3);
  });

  it("clones the chosen row for the next trip, without what belonged to the last one", async () => {
    // Another manifest is open than the one to be cloned, so a copy of the wrong one would show in
    // its driver.
    const { service, call, flows } = open({ id: "open", condutores: [{ nome: "Outro" }] });
    const source: MdfeJson = {
      id: "chosen",
      situacao: "AUTORIZADO",
      numero: 7,
      chave: "x",
      protocolo: "1",
      valorCarga: 10,
      serie: 2,
      condutores: [{ nome: "Ana" }],
      descarregamentos: [{ uf: "SP" }],
      rodoviario: { tracaoPlaca: "ABC1D23", ciot: "1" },
      informadoExternamente: true,
    };
    call.mockResolvedValue({ mdfe: source } as never);
    await flows.clonarMdfe("chosen");
    expect(service.record).toMatchObject({
      situacao: "DIGITADO",
      numero: 0,
      chave: "",
      valorCarga: 0,
      serie: 2,
      condutores: [{ nome: "Ana" }],
      descarregamentos: [],
      rodoviario: { tracaoPlaca: "ABC1D23", ciot: "1" },
      informadoExternamente: false,
    });
    // With an id left on it, the copy would still pass for the stored manifest.
    expect(service.record.id).toBeFalsy();
  });

  it("takes over what the authority answered, and is no success before it has", async () => {
    const { service, call, flows } = open({ id: "1", valorCarga: 10 });
    // The same answer serves both the sending and the refresh that follows it.
    call.mockResolvedValue({ mdfe: { id: "1", situacao: "PENDENTE", numero: 3, chave: "k" } } as never);
    await flows.enviar();
    expect(service.record).toMatchObject({ situacao: "PENDENTE", numero: 3, chave: "k" });
    expect(notices.at(-1)).toMatchObject({
      type: "info",
      message: expect.stringMatching(/ainda não respondeu/) as unknown,
    });
    call.mockResolvedValue({ mdfe: { id: "1", situacao: "AUTORIZADO", numero: 3, chave: "k" } } as never);
    await flows.enviar();
    expect(notices.at(-1)).toMatchObject({ title: "Envio de MDFe", message: "MDF-e autorizado com sucesso!" });
  });

  it("asks for lists and completes what comes back", async () => {
    const { service, call } = open();
    expect(await service.crudList({ situacao: "AUTORIZADO" })).toEqual([]);
    // A single state is sent as a list, and filters that were not given go out as empty strings.
    expect(call.mock.lastCall![1]).toMatchObject({ placa: "", chave: "", situacao: ["AUTORIZADO"] });
    service.setRecord({ id: "1", seguro: { seguradora: "S" }, pagamento: { chavePix: "p" } });
    // Parts that arrive incomplete get their absent members, here as null or an empty list.
    expect(service.record.seguro).toMatchObject({ seguradora: "S", averbacoes: null });
    expect(service.record.pagamento).toMatchObject({
      chavePix: "p",
      responsavelPagamentoId: null,
      componentesPagamento: [],
    });
    // Keeps errors logged during the refused update out of the test output.
    vi.spyOn(console, "error").mockImplementation(() => undefined);
    // The answer is still the empty object, without a manifest, and must not pass for a successful
    // update.
    await expect(service.crudUpdate()).rejects.toThrow("Resposta inválida do servidor");
  });
});

it("knows a key whichever way it was typed", () => {
  const key = "31261211444777000161570010000001231123456789";
  // Starts without either list; linkDocument creates the one it needs.
  const place = {};
  // First the key in groups of four as a CT-e, then bare as an NF-e. The second is refused because
  // both lists are searched, whatever kind is asked for.
  expect([linkDocument(place, "CT-e", key.replace(/(....)/g, "$1 ")), linkDocument(place, "NF-e", key)]).toEqual([
    true,
    false,
  ]);
  expect(documentsAt(place)).toEqual([{ tipo: "CT-e", chave: key }]);
  // Characters 21 and 22 of this key are 57, which makes it a CT-e; "123" is too short to tell.
  expect([kindOfKey(key), kindOfKey("123")]).toEqual(["CT-e", undefined]);
});

it("draws cells without the markup of names", () => {
  // The plate and the first name carry characters that must be escaped; the second driver has no
  // name but still counts.
  const row: MdfeJson = {
    rodoviario: { tracaoPlaca: "<i>", tracaoUf: "MG" },
    rodoviarioReboques: [{}, {}],
    condutores: [{ nome: "A & B" }, {}],
    descarregamentos: [{ nfes: [{}], ctes: [{}, {}] }],
    informadoExternamente: true,
    formaEmissao: "2",
  };
  expect(styleCell("veiculo", row)).toMatch(/^<b>&lt;i&gt;<\/b>.*\+2 reboques$/);
  expect(styleCell("veiculo", { ...row, rodoviarioReboques: [{}] })).toMatch(/\+1 reboque$/);
  expect(styleCell("condutores", row)).toBe("A &amp; B +1");
  expect(styleCell("documentos", row)).toMatch(/1 NF-e.*2 CT-e/);
  expect(styleCell("situacao", row)).toContain("apenas informado");
  expect(styleCell("formaEmissaoDescricao", row)).toHaveProperty("backgroundColor");
  expect(styleCell("documentos", {})).toBe("");
});
