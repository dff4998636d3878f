// @vitest-environment happy-dom
import { TagService as calls } from "#schema/tag/tag_calls.js";
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { useConfirmStore } from "@/core/stores/confirm";
import TagBox from "@/core/kit/fields/TagBox.vue";
import TagInput from "./TagInput.vue";
import { TagService } from "./TagService";

/**
 * Resolvers of the pending list requests by tag type, so that a test decides when and in which
 * order the answers arrive. A second request for the same type replaces the first resolver.
 */
const lists: Record<string, (tags: TagJson[]) => void> = {};
vi.spyOn(TagService.prototype, "listActiveByType").mockImplementation(
  (type) => new Promise((resolve) => (lists[type] = resolve)),
);
/**
 * Stands in for the service's calls to the server, so the deletion can be checked by its
 * arguments.
 */
const remove = vi.spyOn(TagService.prototype, "call").mockResolvedValue({} as never);

beforeEach(() => {
  setActivePinia(createPinia());
  remove.mockClear();
});

/**
 * Attached to the document because the test below looks for the remove buttons through
 * document.querySelector.
 */
const mounted = (props: object) => mount(TagInput, { props: { type: "PERSON", ...props }, attachTo: document.body });
const offered = (input: ReturnType<typeof mounted>) => input.getComponent(TagBox).props("options");

it("keeps the tags of the type asked for last, whichever answer comes last", async () => {
  const input = mounted({});
  await input.setProps({ type: "DEAL" });
  // DEAL, asked for last, is answered first; the late PERSON answer must not overwrite its tags.
  lists.DEAL!([{ id: "2", name: "QUENTE" }]);
  lists.PERSON!([{ id: "1", name: "VIP" }]);
  await flushPromises();
  expect(offered(input)).toEqual(["QUENTE"]);
});

it.each([
  ["a tag that the record does not carry", [], ["NOVO"]],
  ["a tag that it carries, which stays in the form", ["VIP"], ["VIP", "NOVO"]],
])("drops %s from the list once the user agrees", async (_, modelValue, left) => {
  const input = mounted({ modelValue, alwaysInclude: ["NOVO"] });
  lists.PERSON!([{ id: "1", name: "VIP" }]);
  await flushPromises();
  await input.get("input").trigger("focus");
  await input.get(".f-tagbox").trigger("click");
  document.querySelector<HTMLButtonElement>('[aria-label="Remover VIP da lista"]')!.click();
  // The click alone deletes nothing; the call may follow only after the confirmation is answered.
  expect(remove).not.toHaveBeenCalled();
  expect(document.querySelector('[aria-label="Remover NOVO da lista"]'), "typed entries belong to no list").toBeNull();
  useConfirmStore().resolve!("confirm");
  await flushPromises();
  expect(remove).toHaveBeenCalledWith(calls.delete, { id: "1" });
  // VIP remains on offer when the record carries it, although the register has lost it.
  expect(offered(input)).toEqual(left);
  // Takes the component out of the shared document body, which the next case searches too.
  input.unmount();
});
