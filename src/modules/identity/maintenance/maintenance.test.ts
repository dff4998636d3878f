// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ConfigJson } from "#schema/config/config_pb.js";
import { useAlertStore } from "@/core/stores/alert";
import type { OrgConfigService } from "@/core/config/OrgConfigService";
import { JobRunnerService } from "./JobRunnerService";
import { useModulesInUse } from "./modulesInUse";

beforeEach(() => {
  setActivePinia(createPinia());
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

describe("the modules in use", () => {
  /** A server that takes a second for each save; `failures` are the reasons of those that fail, by their place. */
  async function open(failures: Record<number, Error> = {}) {
    const sent: ConfigJson["modulosEmUso"][] = [];
    const service = {
      record: { modulosEmUso: { crm: true } } as ConfigJson,
      loadConfig: async () => service.record,
      async saveConfig() {
        const place = sent.push(service.record.modulosEmUso) - 1;
        await new Promise((resolve) => setTimeout(resolve, 1000));
        if (failures[place]) throw failures[place];
        return (service.record = { modulosEmUso: sent[place] });
      },
    };
    const publish = vi.fn();
    const modules = useModulesInUse(service as unknown as OrgConfigService, publish);
    await modules.load();
    return { sent, publish, service, ...modules };
  }
  const wait = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

  it("save once after the last change, and once more for all that changed meanwhile", async () => {
    const { sent, publish, change, inUse, service } = await open();
    change("loja", false);
    await wait(399);
    change("posto", false);
    await wait(399);
    expect(sent).toEqual([]);
    await wait(1);
    change("crm", false);
    await wait(100);
    change("pdv", false);
    await wait(900);
    // The first save has just come back; what was changed since still shows.
    expect(sent).toEqual([{ crm: true, loja: false, posto: false }]);
    expect(inUse.value).toEqual({ crm: false, loja: false, posto: false, pdv: false });
    expect(publish).toHaveBeenCalledWith(service.record);
    await wait(399);
    expect(sent).toHaveLength(1);
    await wait(5000);
    expect(sent).toHaveLength(2);
    expect(sent[1]).toEqual(inUse.value);
  });

  it("go back to what was last saved when a save fails", async () => {
    const { sent, change, inUse } = await open({ 1: new Error("") });
    change("loja", false);
    await wait(1400);
    change("posto", false);
    await wait(500);
    change("pdv", false);
    await wait(5000);
    expect(inUse.value).toEqual({ crm: true, loja: false });
    expect(sent).toHaveLength(2);
    expect(useAlertStore()).toMatchObject({ title: "Não foi possível salvar", message: "Tente novamente." });
  });
});

it("jobs run with an empty text when there is no input", async () => {
  const service = new JobRunnerService();
  const post = vi.spyOn(service, "POST").mockResolvedValue({ data: {} } as never);
  expect(await service.listar()).toEqual([]);
  await service.executar("dados.migrar");
  expect(post.mock.calls.map(([url, body]) => [url, body])).toEqual([
    ["/job-runner/list", {}],
    ["/job-runner/run", { name: "dados.migrar", data: "" }],
  ]);
});
