/*
 * Follows one payment through a question, a yes whose result is lost, and a second try. Both calls
 * share one `OnceKey`, under which `answering` remembers the yes.
 */
import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import { useConfirmStore } from "@/core/stores/confirm";
import { answering } from "./answering";

it("says the same again after a lost answer, so that the server knows the work again", async () => {
  setActivePinia(createPinia());
  const once = new OnceKey();
  const said: (boolean | undefined)[] = [];
  const pay = () =>
    answering(
      "MESMO_DINHEIRO",
      { title: "", yes: "", no: "" },
      async (answer) => {
        said.push(answer);
        // Call 1 gets the question, call 2 loses its answer, call 3 succeeds.
        if (said.length < 3) throw errorRecord("", { code: answer === undefined ? "MESMO_DINHEIRO" : "NO_RESPONSE" });
      },
      once,
    );
  const first = pay().catch(() => undefined);
  // The question opens only after the refusal has come back asynchronously.
  await expect.poll(() => useConfirmStore().visible).toBe(true);
  useConfirmStore().settle("confirm");
  await first;
  await pay();
  expect(said).toEqual([undefined, true, true]);
});
