/*
 * Checks that a card dragged on while the server is slow moves at once on the board, while its
 * requests go out one by one. The stub service has only moveStage, and its promises are settled by
 * hand, so each test sets the moment and the result of every answer.
 */
import { expect, it, vi } from "vitest";
import type { Deal, DealService } from "../shared/DealService";
import { useDealBoard } from "./useDealBoard";

/**
 * vi.mock is lifted above the imports, so the object it returns has to be created by then too.
 */
const dialogs = vi.hoisted(() => ({ $showMessage: vi.fn() }));
vi.mock("@/core/dialogs", () => dialogs);
// The board reads its remembered funnel as soon as it is created; null makes it fall back to the
// first one.
vi.stubGlobal("localStorage", { getItem: () => null });

/** A card in the first of four columns, and a server that answers when told to. */
function board() {
  const calls: { stageId: string; answer: (deal: Deal) => void; fail: (reason: Error) => void }[] = [];
  const moveStage = (_id: string, stageId: string) =>
    new Promise<Deal>((answer, fail) => void calls.push({ stageId, answer, fail }));
  const state = useDealBoard({ moveStage } as unknown as DealService, () => ({}));
  state.pipelines.value = [{ id: "vendas", stages: ["a", "b", "c", "d"].map((id) => ({ id, name: id })) }];
  state.deals.value = [{ id: "1", stageId: "a" }];
  return {
    ...state,
    calls,
    push: (stageId: string) => state.move({ id: "1" }, stageId),
    place: () => state.deals.value[0]!.stageId,
  };
}

it("takes a card on in order on a slow line, without the stages it has left again", async () => {
  const { calls, push, place } = board();
  // Only the first push is awaited: it sends the later targets too, while the other two return
  // early.
  const done = push("b");
  void push("c");
  void push("d");
  expect([place(), calls.map(({ stageId }) => stageId)]).toEqual(["d", ["b"]]);
  calls[0]!.answer({ id: "1", stageId: "b" });
  // The second request leaves only after the first answer has been worked through, which takes a
  // few microtasks.
  await vi.waitFor(() => expect(calls).toHaveLength(2));
  // The loop reads just the latest target, so "c" is never sent.
  expect([place(), calls[1]!.stageId]).toEqual(["d", "d"]);
  calls[1]!.answer({ id: "1", stageId: "d" });
  await done;
  expect([place(), calls.length]).toEqual(["d", 2]);
});

it("puts a card back where the server has it, however often it was dragged meanwhile", async () => {
  const { calls, push, place } = board();
  const done = push("b");
  void push("c");
  calls[0]!.fail(new Error("sem conexão"));
  await done;
  // No move was confirmed, so the card returns to "a" and not to "b"; the waiting "c" is given up.
  expect([place(), calls.length]).toEqual(["a", 1]);
  expect(dialogs.$showMessage).toHaveBeenCalledOnce();
});
