// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { CallOptions } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { NfeService } from "./NfeService";

// A fresh Pinia for each test keeps store state from passing on to the next one.
beforeEach(() => setActivePinia(createPinia()));

// The replaced request notes the idempotency key of each call and then fails as if the answer were
// lost. Saving the same new note again must repeat the key, and `newRecord` must bring another.
it("a note that is begun after a lost answer is a note of its own", async () => {
  const service = new NfeService("nfe");
  const keys: (string | undefined)[] = [];
  service._executeRequest = vi.fn(async (_path: string, _verb: string, _body: unknown, options?: CallOptions) => {
    keys.push(options?.once?.id);
    throw new Error("lost");
  });
  const save = () => expect(service.save()).rejects.toThrow("lost");
  service.newRecord();
  await save();
  await save();
  service.newRecord();
  await save();
  expect(keys[0]).toBeTruthy();
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
});

it.each([
  ["CANCELADA", (cancelled: Promise<unknown>) => expect(cancelled).resolves.toMatchObject({ situacao: "CANCELADA" })],
  [
    "AUTORIZADA",
    (cancelled: Promise<unknown>) =>
      expect(cancelled).rejects.toMatchObject({ message: expect.stringContaining("continua AUTORIZADA") }),
  ],
])("after a lost answer to a cancellation the note tells that it is %s", async (situacao, expectation) => {
  const service = new NfeService("nfe");
  service.setRecord({ id: "n" });
  // The cancellation itself gets no answer; any other path reads the note, whose status then
  // decides between success and error.
  service._executeRequest = vi.fn(async (path: string) => {
    if (path.includes("cancelar")) throw errorRecord("", { code: "NO_RESPONSE" });
    return { data: { nfe: { id: "n", situacao } } };
  }) as never;
  await expectation(service.cancelar("Cliente desistiu da compra"));
});

it("after a lost answer to a payment the note tells whether it has it", async () => {
  const service = new NfeService("nfce");
  service.setRecord({ id: "n" });
  // Stands for what the server has stored, and is read anew by each answer below. While it is
  // empty the payment counts as not written; once it holds "p" the same call succeeds, although
  // its own request fails again.
  const pagamentos: object[] = [];
  service.pagamentosSchema._executeRequest = vi.fn(async (path: string) => {
    if (path.includes("pagamentos")) throw errorRecord("", { code: "NO_RESPONSE" });
    return { data: { nfe: { id: "n", pagamentos } } };
  }) as never;
  const pay = () => service.pagamentosSchema.addPagamentos([{ id: "p", valor: 10 }]);
  await expect(pay()).rejects.toThrow("não foi gravado");
  pagamentos.push({ id: "p", valor: 10 });
  expect((await pay()).record.pagamentos).toHaveLength(1);
});

// The first update has no changes and sends a mask of `id` alone; the second names just the
// changed `obs`, not the freight that stayed at 10.
it("saves what was changed in the header, and leaves the rest to colleagues", async () => {
  const service = new NfeService("nfe");
  const masks: unknown[] = [];
  service._executeRequest = vi.fn(async (_path: string, _verb: string, body: { updateMask?: unknown }) => {
    masks.push(body.updateMask);
    return { data: { nfe: service.record } };
  }) as never;
  service.setRecord({ id: "n", obs: "", valorFrete: 10 });
  await service.crudUpdate();
  service.record.obs = "Entregar cedo";
  await service.crudUpdate();
  expect(masks).toEqual([{ paths: ["id"] }, { paths: ["obs"] }]);
});

// The first answer has another id and must change nothing. The second has the open note's id: its
// status comes in, while the unsaved `obs` stays.
it("an answer about a note that was left does not take the place of the open one", () => {
  const service = new NfeService("nfe");
  service.setRecord({ id: "open", obs: "" });
  service.record.obs = "Entregar cedo";
  service.take({ id: "left", situacao: "CANCELADA" });
  expect(service.record).toMatchObject({ id: "open", obs: "Entregar cedo" });
  service.take({ id: "open", situacao: "AUTORIZADA" });
  expect(service.record).toMatchObject({ situacao: "AUTORIZADA", obs: "Entregar cedo" });
});
