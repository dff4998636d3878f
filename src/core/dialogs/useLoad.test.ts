/*
 * Drives `useLoad` with promises that the tests settle by hand, so that answers can arrive in a
 * chosen order. `run` resolves with true only if its answer was taken; failures land in `failure`
 * or, with a heading, in the alert store.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it } from "vitest";
import { effectScope } from "vue";
import { useAlertStore } from "@/core/stores/alert";
import { useLoad } from "./useLoad";

beforeEach(() => setActivePinia(createPinia()));

const later = <T>() => {
  let give!: (value: T) => void;
  let fail!: (failure: Error) => void;
  // The executor runs at once, so both functions are set before `later` returns.
  const answer = new Promise<T>((resolve, reject) => ([give, fail] = [resolve, reject]));
  return { read: () => answer, give, fail };
};

it("takes the answer to the newest question alone, whatever comes first", async () => {
  const load = useLoad();
  const taken: string[] = [];
  const [may, june, july] = [later<string>(), later<string>(), later<string>()];
  const runs = [may, june, july].map(({ read }) => load.run(read, (answer) => taken.push(answer)));
  july.give("july");
  // The newest run ends the busy state, though May and June are still open.
  expect([await runs[2], load.isBusy]).toEqual([true, false]);
  may.give("may");
  june.fail(new Error("Sem resposta"));
  expect(await Promise.all(runs)).toEqual([false, false, true]);
  // June's late failure is dropped like May's late answer, so no error appears beside July's
  // figures.
  expect([taken, load.failure]).toEqual([["july"], ""]);
});

it("tells a failure in place or under its heading, and clears what no longer holds", async () => {
  const fail = () => Promise.reject(new Error("Sem saldo"));
  const load = useLoad();
  let shown = "old figures";
  expect(await load.run(fail, () => {}, { lost: () => (shown = "") })).toBe(false);
  expect([load.failure, load.isBusy, shown]).toEqual(["Sem saldo", false, ""]);
  // A later success clears the old failure.
  await load.run(
    () => 1,
    () => {},
  );
  expect(load.failure).toBe("");
  await useLoad("Estoque").run(fail, () => {});
  expect(useAlertStore()).toMatchObject({ title: "Estoque", message: "Sem saldo" });
});

it("takes nothing once its screen is gone", async () => {
  const scope = effectScope();
  const load = scope.run(() => useLoad("Estoque"))!;
  const answer = later<string>();
  const run = load.run(answer.read, () => expect.unreachable());
  // Stopping the scope stands for unmounting while the read is still pending.
  scope.stop();
  answer.give("late");
  expect(await run).toBe(false);
});
