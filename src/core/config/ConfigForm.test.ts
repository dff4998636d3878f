// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { h } from "vue";
import { useConfirmStore } from "@/core/stores/confirm";
import { useNoticeStore } from "@/core/stores/notice";
import ConfigForm from "./ConfigForm.vue";

const stored = { nome: "Loja" };
const dataset = { loadConfig: vi.fn(), saveConfig: vi.fn(), recordChanged: vi.fn() };

beforeEach(() => {
  setActivePinia(createPinia());
  vi.resetAllMocks();
  dataset.loadConfig.mockResolvedValue(stored);
});

async function show(props = {}) {
  const form = mount(ConfigForm, {
    props: { dataset, ...props },
    slots: { default: "campos" },
    attachTo: document.body,
  });
  await new Promise((resolve) => setTimeout(resolve, 5));
  await flushPromises();
  const press = async (caption: string) => {
    await form
      .findAll("button")
      .find((button) => button.text() === caption)!
      .trigger("click");
    await flushPromises();
  };
  return { form, press };
}
const notices = () => useNoticeStore().notices.map(({ type, message, time }) => [type, message, time]);

it("loads once it is shown, saves, and tells both", async () => {
  const { form, press } = await show();
  dataset.saveConfig.mockResolvedValue(stored);
  await press("Salvar");
  expect(form.emitted()).toMatchObject({ success: [[stored]], save: [[stored]] });
  expect(notices()).toEqual([["success", "Configuração gravada com sucesso", 2000]]);
});

it.each([
  ["false stops the save", () => Promise.resolve(false), 0],
  ["nothing lets it go on", () => undefined, 1],
])("before saving, %s; a dataset that declines stays silent", async (_, beforeSave, calls) => {
  const { form, press } = await show({ beforeSave });
  await press("Salvar");
  expect(dataset.saveConfig).toHaveBeenCalledTimes(calls);
  expect(form.emitted("save")).toBeUndefined();
  expect(notices()).toEqual([]);
});

it("never saves the empty form of a load that failed", async () => {
  dataset.loadConfig.mockRejectedValueOnce(new Error("Sem conexão"));
  const { form, press } = await show();
  expect(notices()).toEqual([["error", "Sem conexão", 2000]]);
  expect(form.emitted("error")).toHaveLength(1);
  await press("Salvar");
  document.dispatchEvent(new KeyboardEvent("keydown", { key: "s", ctrlKey: true }));
  expect(dataset.saveConfig).not.toHaveBeenCalled();

  await press("Tentar de novo");
  await press("Salvar");
  expect(dataset.saveConfig).toHaveBeenCalledOnce();
});

it("asks before it throws away what was typed", async () => {
  const { press } = await show();
  dataset.recordChanged.mockReturnValue(true);
  await press("Recarregar");
  expect(dataset.loadConfig).toHaveBeenCalledTimes(1);
  useConfirmStore().settle("confirm");
  await flushPromises();
  expect(dataset.loadConfig).toHaveBeenCalledTimes(2);
});

it("is one frame with another inside it for the same record", async () => {
  const inner = () => h(ConfigForm, { dataset }, () => "campos da aba");
  const form = mount(ConfigForm, { props: { dataset }, slots: { default: inner }, attachTo: document.body });
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(form.findAll("button").filter((button) => button.text() === "Salvar")).toHaveLength(1);
  expect(form.text()).toContain("campos da aba");
  expect(dataset.loadConfig).toHaveBeenCalledOnce();
});
