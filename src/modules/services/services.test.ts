// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from "vitest";
import type { ServicoJson } from "#schema/servico/servico_pb.js";
import type { AnyService } from "@/core/services/BaseService";
import { buildAddServicosFeedback, getResumoAlteracoes, newAlteracoes } from "./catalog/bulkChange";
import { servicoCell } from "./catalog/cells";
import { servicoColumns } from "./shared/fields";
import { MarcaService } from "./registers/MarcaService";
import { ServicoService } from "./shared/ServicoService";
import { spellingsOf } from "./spellings";

/**
 * What the stubbed request replies with: an object comes back as `data`, an Error is thrown. A
 * test sets it before the call it is meant for.
 */
let answer: object | Error = {};
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- whatever was sent
const bodies: any[] = [];
beforeEach(() => {
  // Emptied in place, because the stubs push into this very array.
  bodies.length = 0;
  answer = {};
});

/**
 * Replaces `request` on this one instance, so the service's own building of requests and reading
 * of answers still runs.
 */
function served<Service extends AnyService>(service: Service): Service {
  service.request = vi.fn(async (_path: string, _method: string, body: unknown) => {
    // The copy holds the body as it was when sent, so later edits of the record don't reach it;
    // like real JSON, it drops undefined members.
    bodies.push(JSON.parse(JSON.stringify(body)));
    if (answer instanceof Error) throw answer;
    return { data: answer } as never;
  }) as never;
  return service;
}

it("lists 50 services, those that are named without a limit", async () => {
  answer = { servicoList: [{ id: "1", valor_unitario: 9, codigo_servico_nome: "Reparo" }] };
  const service = served(new ServicoService());
  // The row arrives in snake case and is expected in camel case, which exercises `mapRecord` along
  // with the list call.
  expect(await service.crudList({ main: "a" }, 2)).toMatchObject([
    { id: "1", valorUnitario: 9, codigoServicoNome: "Reparo" },
  ]);
  await service.crudList({ limit: 10 });
  // The ids come as an object here, whose values have to reach the request as a list.
  await service.crudList({ ids: { a: "1", b: "2" } as never });
  expect(bodies).toMatchObject([
    { filter: { main: "a", page: 2, limit: 50 } },
    { filter: { limit: 10 }, ids: [] },
    { ids: ["1", "2"] },
  ]);
  // `toMatchObject` passes over surplus members, so the absence of a limit needs a check of its
  // own.
  expect(bodies[2].filter.limit).toBeUndefined();
});

it("reads the codes of a file, whatever a spreadsheet has made of them", () => {
  // Gives the complaint of the column if there is one, otherwise the first tax member that its
  // `write` has put into the empty record.
  const read = (caption: string, text: string) => {
    const record: ServicoJson = {};
    const problem = servicoColumns.find((column) => column.caption === caption)!.write!(record, text);
    return problem || Object.values(record.tributacao!)[0];
  };
  // Covers punctuation to strip, a leading zero that a number cell has lost ("111301" becomes
  // "0111301"), a decimal comma with its last zero gone ("14,1" becomes "14.10"), a code that is
  // right already, and a word that is refused.
  const given = [
    ["CNAE", "9511-8/00"],
    ["CNAE", "111301"],
    ["NBS", "1.1502.50.00"],
    ["Código NFS-e", "14,1"],
    ["Código NFS-e", "14.01"],
    ["CNAE", "reparo"],
  ];
  expect(given.map(([caption, text]) => read(caption!, text!))).toEqual([
    "9511800",
    "0111301",
    "115025000",
    "14.10",
    "14.01",
    'CNAE: "reparo" não tem 7 dígitos',
  ]);
});

it("completes what older records leave out, and keeps the record when a save fails", async () => {
  const service = served(new ServicoService());
  // Stands for an older record: an item in snake case with a foreign member, media that is no
  // list, and no status, tax data or module.
  service.setRecord({
    id: "1",
    composicao: [{ item_id: "7", valor_unitario: 3, extra: 1 }],
    ecommerce: { media: "x" },
  } as never);
  expect(service.record).toMatchObject({
    situacao: "ATIVO",
    composto: false,
    cnaes: [],
    module: { slug: null },
    ecommerce: { media: [], displayOrder: 0 },
    tributacao: { codigoNbs: null },
  });
  expect(service.record.composicao).toEqual([expect.objectContaining({ itemId: "7", valorUnitario: 3 })]);
  // The foreign member is gone, and completing the record must not count as a change by the user.
  expect([service.record.composicao![0], service.recordChanged()]).toEqual([
    expect.not.objectContaining({ extra: 1 }),
    false,
  ]);
  service.record.nome = "Digitado";
  // The service takes a record over from an answer, and a thrown error gives none, so the typed
  // name has to survive.
  answer = new Error("Nome em uso");
  await expect(service.crudUpdate()).rejects.toThrow("Nome em uso");
  expect(service.record.nome).toBe("Digitado");
});

// Follows the cover through the life of two pictures: "a" is first, its edit to "c" shows in the
// cover, deleting it hands the cover to "b", and deleting that one leaves null.
it("keeps the first picture as the cover", async () => {
  const service = served(new ServicoService());
  const { mediaSchema } = service;
  for (const url of ["a", "b"]) {
    mediaSchema.setRecord();
    mediaSchema.record.url = url;
    await mediaSchema.crudCreate();
  }
  const block = service.record.ecommerce!;
  expect([block.media!.length, block.primaryMedia!.url]).toEqual([2, "a"]);
  // The edit is made on a copy, so the cover can change through `crudUpdate` alone.
  mediaSchema.setRecord({ ...block.media![0], url: "c" });
  await mediaSchema.crudUpdate();
  expect(block.primaryMedia!.url).toBe("c");
  await mediaSchema.crudDelete();
  expect(block.primaryMedia!.url).toBe("b");
  mediaSchema.setRecord(block.media![0]);
  await mediaSchema.crudDelete();
  expect([block.media, block.primaryMedia]).toEqual([[], null]);
});

it("changes many services only in what was chosen", async () => {
  const service = served(new ServicoService());
  const changes = newAlteracoes();
  // Without ids the change is refused before a request goes out, which the empty `bodies`
  // confirms.
  await expect(service.alteraServicos(changes)).rejects.toThrow(
    "É necessário informar ao menos um serviço para alteração.",
  );
  expect(bodies).toEqual([]);
  changes.filtro.ids = ["1"];
  // The service code has an id and a name but no number yet, so the summary shows the name alone
  // until "14.01" is set below.
  changes.codigoServico = { id: "9", nome: "Reparo" };
  expect(getResumoAlteracoes(changes)).toEqual(["Código NFS-e: Reparo"]);
  changes.codigoServicoCodigo = "14.01";
  changes.cnaeCodigo = "9511800";
  expect(getResumoAlteracoes(changes)).toEqual(["CNAE: 9511800", "Código NFS-e: 14.01 - Reparo"]);
  await service.alteraServicos(changes);
  // The number typed beside the service code travels inside it as `codigo`, and the tax entry that
  // nobody chose goes out as null.
  expect(bodies).toEqual([
    {
      filtro: { ids: ["1"] },
      tributacao: null,
      codigoServico: { id: "9", nome: "Reparo", codigo: "14.01" },
      cnaeCodigo: "9511800",
    },
  ]);
});

it("says how many services the joint change took", () => {
  const says = (adicionados: number, ignorados: number, silent = false) =>
    buildAddServicosFeedback({ adicionados, ignorados, silent });
  expect(says(2, 1)).toMatchObject({
    type: "success",
    message: "2 serviços adicionados. 1 ignorado por já estar na lista",
  });
  expect(says(0, 2)).toMatchObject({ type: "warning", message: "2 ignorados por já estarem na lista" });
  // Nothing added and nothing skipped gives no message, and neither does a silent change, even
  // with 3 services added.
  expect([says(0, 0), says(3, 0, true), says(1, 0)?.message]).toEqual([undefined, undefined, "1 serviço adicionado"]);
});

it("writes names into cells as text", () => {
  const nome = "<img onerror=x>";
  // The markup in the name must come out escaped, while the label for composed services still
  // follows it.
  expect(servicoCell("nome", { nome, composto: true })).toMatch(/&lt;img.*Serviço Composto/);
  expect(servicoCell("servicoNFse", { tributacao: { codigoServicoNome: nome, cnaeCodigo: "1" } })).toMatch(
    /&lt;img.*CNAE: 1/,
  );
  expect([servicoCell("nome", { nome }), servicoCell("servicoNFse", {}), servicoCell("tributacao", {})]).toEqual([
    undefined,
    undefined,
    "",
  ]);
});

it("asks for brands by id in the filter and beside it, and refuses an empty answer", async () => {
  const service = served(new MarcaService());
  // The ids are expected in both places of the same request.
  await service.crudListByIds(["1", "2"]);
  expect(bodies).toMatchObject([{ ids: ["1", "2"], filter: { ids: ["1", "2"] } }]);
  service.record.nome = "LG";
  // The stub still answers with an empty object, which holds no stored brand: the create has to
  // fail and leave the typed name in place.
  await expect(service.crudCreate()).rejects.toMatchObject({ message: "Resposta inválida do servidor" });
  expect(service.record.nome).toBe("LG");
});

it("finds a plate however it was written, and a serial number as it stands", () => {
  // Plates of seven characters come back joined, with a hyphen and with a blank, trimmed but in
  // the case they were typed. "AB-1234" has six without its hyphen and returns as the sole
  // spelling.
  expect([" abc-1d23 ", "ABC1234", "AB-1234"].map(spellingsOf)).toEqual([
    ["abc1d23", "abc-1d23", "abc 1d23"],
    ["ABC1234", "ABC-1234", "ABC 1234"],
    ["AB-1234"],
  ]);
});
