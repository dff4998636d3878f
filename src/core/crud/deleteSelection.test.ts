import { beforeEach, expect, it, vi } from "vitest";
import { $confirm, $showMessage } from "@/core/dialogs";
import { BaseService } from "@/core/services/BaseService";
import { deleteSelection, type SelectionToDelete } from "./deleteSelection";

vi.mock("@/core/dialogs", () => ({ $confirm: vi.fn(), $showMessage: vi.fn() }));

beforeEach(() => {
  vi.resetAllMocks();
  vi.mocked($confirm).mockResolvedValue("confirm");
});

const calls = () => ({ onDeleted: vi.fn(), clearSelection: vi.fn() });
const detail = () => ({ deleteRecord: vi.fn(), confirmLeaveIfPending: vi.fn(async () => true) });
const run = (request: Partial<SelectionToDelete> & Pick<SelectionToDelete, "schema" | "selected">) => {
  const all = { isChild: false, isDetailOpen: false, detail: detail(), ...calls(), ...request };
  return deleteSelection(all).then(() => all);
};

function nested() {
  const parent = new BaseService();
  parent.setRecord({ id: "1", itens: [{ id: "1" }, { nome: "novo" }, { id: "2" }, { nome: "novo" }, { id: "3" }] });
  const schema = new BaseService({ parent, parentField: "itens" });
  parent.selectChildrenData();
  return { parent, schema };
}

it("takes exactly the chosen rows out of the record that holds them", async () => {
  const { parent, schema } = nested();
  const changed = vi.fn();
  parent.on("onRecordChange", changed);
  const selected = [schema.list[0], schema.list[1], schema.list[4]];
  const { onDeleted, clearSelection } = await run({ schema, selected, isChild: true });
  expect(parent.record.itens).toEqual([{ id: "2" }, { nome: "novo" }]);
  expect(vi.mocked($confirm).mock.calls[0][0]).toBe("Excluir 3 registros selecionados?");
  expect($showMessage).toHaveBeenCalledWith(expect.objectContaining({ message: "3 registros excluídos com sucesso!" }));
  for (const call of [changed, onDeleted, clearSelection]) expect(call).toHaveBeenCalledOnce();
});

it("asks with the service's warning, and does nothing on a no", async () => {
  const { schema } = nested();
  schema.deleteWarning = () => "Há saldo.";
  vi.mocked($confirm).mockRejectedValue("cancel");
  await run({ schema, selected: [schema.list[0]], isChild: true });
  expect(vi.mocked($confirm).mock.calls[0][0]).toBe("Excluir registro selecionado? Há saldo.");
  expect(schema.list).toHaveLength(5);
  await run({ schema, selected: [] });
  expect($confirm).toHaveBeenCalledOnce();
});

it("deletes one record of a register without a second question, and says before the first that several can't go at once", async () => {
  const schema = Object.assign(new BaseService(), { crudDelete: async () => true });
  const one = await run({ schema, selected: [{ id: "7" }] });
  expect(one.detail.deleteRecord).toHaveBeenCalledWith(undefined, true, { id: "7" });
  const two = await run({ schema, selected: [{ id: "7" }, { id: "8" }] });
  expect(two.detail.deleteRecord).not.toHaveBeenCalled();
  expect($confirm).toHaveBeenCalledOnce();
  expect($showMessage).toHaveBeenCalledWith(
    expect.objectContaining({ message: "Exclusão em lote não disponível para este cadastro." }),
  );
});

it("keeps the record that is being edited when the user wants to stay with it", async () => {
  const schema = Object.assign(new BaseService(), { crudDelete: async () => true, record: { id: "1" } });
  const staying = { deleteRecord: vi.fn(), confirmLeaveIfPending: vi.fn(async () => false) };
  await run({ schema, selected: [{ id: "1" }], detail: staying });
  expect([schema.record.id, staying.deleteRecord.mock.calls.length]).toEqual(["1", 0]);
  await run({ schema, selected: [{ id: "7" }], detail: staying });
  expect([schema.record.id, staying.deleteRecord.mock.calls.length]).toEqual(["1", 1]);
});
