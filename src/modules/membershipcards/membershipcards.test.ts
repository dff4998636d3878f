// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { dayOf, startOf, today } from "@/core/money/days";
import { addMonths } from "@/core/money/dueDates";
import { CarteirinhaService } from "./CarteirinhaService";
import { nextPeriod } from "./shared/cards";
import { useCarteirinha } from "./useCarteirinha";

beforeEach(() => setActivePinia(createPinia()));

// The third argument fixes today at 2027-03-10, so the results do not depend on the day of the
// run. A last end of 2027-03-05 lies before it and is passed over, while 2027-05-01 lies after it
// and becomes the start.
it.each([
  ["a first card runs from today", {}, undefined, "2028-03-10"],
  ["a new one goes on where the last ends", {}, "2027-05-01", "2028-05-01"],
  ["one after a card that is over begins today", {}, "2027-03-05", "2028-03-10"],
  [
    "an increment of 0 counts as 1",
    { recurrenceType: "MONTHLY", recurrenceIncrement: 0 } as const,
    undefined,
    "2027-04-10",
  ],
])("%s", (_name, contract, last, end) => expect(nextPeriod(contract, last, "2027-03-10").end).toBe(end));

it("a holder keeps his number; a first card has none", async () => {
  const service = new CarteirinhaService();
  const last = startOf(addMonths(today(), 2));
  await service.preencheCiclo("", { contract: { number: "17", recurrenceDueDate: last } });
  // The old card ends in 2 months and the new one adds 12, hence 14.
  expect([service.record.contract!.number, dayOf(service.record.contract!.recurrenceDueDate!)]).toEqual([
    "17",
    addMonths(today(), 14),
  ]);
  // Starts again with an empty record, so that the 17 is not carried along.
  service.setRecord();
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { pedidoList: [] }, headers: {} } as never);
  // The record must name the same holder as the call below, or `preencheCiclo` returns without
  // filling anything.
  service.record.pessoa = { id: "p" };
  await service.preencheCiclo("p");
  expect([service.record.contract!.number, dayOf(service.record.contract!.recurrenceDueDate!)]).toEqual([
    "",
    addMonths(today(), 12),
  ]);
});

it("a photo goes to the folder of card photos, after a new card was stored; one without an id goes by its path", async () => {
  const service = new CarteirinhaService();
  const sent: unknown[] = [];
  // The card gets its id only here, so the "c" in the expected address proves that it was stored
  // before the upload.
  vi.spyOn(service, "ensureCreated").mockImplementation(async () => void (service.record.id = "c"));
  vi.spyOn(service, "POST").mockImplementation(async (url, body) => (sent.push([url, body]), { data: {} }) as never);
  const nothing = () => undefined;
  const actions = useCarteirinha(service, () => ({
    stored: (step) => step(),
    find: nothing,
    openRecord: nothing,
    setRecordStatus: nothing,
    mostraPagamento: nothing,
  }));
  await actions.enviaFoto({ base64: "AA==" });
  // This photo has no id, so the removal must send its path and an empty `fileIds`.
  service.record.files = [{ path: "x/y", pathTable: "carteirinhas" }];
  await actions.removeFoto();
  expect(sent).toEqual([
    ["/pedidos/c/files", { id: "c", files: [{ path: "carteirinhas", fileName: "imagem", base64Content: "AA==" }] }],
    ["/pedidos/c/files/remove", { id: "c", fileIds: [], paths: ["x/y"] }],
  ]);
  // After the removal the photo is gone from the open record too.
  expect(service.record.files).toEqual([]);
});
