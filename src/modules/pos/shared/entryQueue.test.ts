// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { effectScope } from "vue";
import { type Typed, useEntryQueue } from "./entryQueue";
import type { Hit } from "../itemLookup";

const hit = (text: string): Hit => ({ id: text, nome: `Produto ${text}` });
const after = <T>(ms: number, value: () => T) =>
  new Promise<T>((resolve, reject) =>
    setTimeout(() => {
      try {
        resolve(value());
      } catch (failure) {
        reject(failure as Error);
      }
    }, ms),
  );
const fail = (failure: object) => {
  throw failure;
};

it("takes everything in the order of the scans, equal ones too, however slow some answers are", async () => {
  const taken: string[] = [];
  const speed: Record<string, number> = { a: 30, b: 1, c: 10 };
  const queue = useEntryQueue({
    find: (text) => after(speed[text]!, () => [hit(text)]),
    take: ({ id }, { quantidade = 1 }: Typed) => after(3, () => taken.push(`${quantidade} ${id}`)),
  });
  queue.push("a");
  queue.push("b", { quantidade: 3 });
  queue.push("b");
  queue.push("c");
  await queue.idle();
  expect([taken, queue.entries.value.length]).toEqual([["1 a", "3 b", "1 b", "1 c"], 0]);
});

it("sends the next one before the last one is answered, but never too many", async () => {
  const sent: string[] = [];
  const answers: (() => void)[] = [];
  const queue = useEntryQueue({
    find: async (text) => [hit(text)],
    take: ({ id }) => new Promise<void>((resolve) => (sent.push(id), answers.push(resolve))),
    atOnce: 4,
  });
  for (const text of "abcdef") queue.push(text);
  await vi.waitFor(() => expect(sent).toEqual(["a", "b", "c", "d"]));
  let hasPassed = false;
  const passed = queue.passed().then(() => (hasPassed = true));
  answers[1]!();
  await after(5, () => expect([sent.length, queue.entries.value.length, hasPassed]).toEqual([4, 5, false]));
  answers[0]!();
  await vi.waitFor(() => expect(sent).toEqual([..."abcdef"]));
  for (const answer of answers) answer();
  await passed;
  await queue.idle();
  expect(queue.entries.value).toEqual([]);
});

it("goes on by itself after a lost connection, with the same line", async () => {
  const lines: unknown[] = [];
  let isDown = true;
  const queue = useEntryQueue({
    find: async (text) => [hit(text)],
    take: async (item) => {
      lines.push((item.lineId ??= `line ${lines.length}`));
      // After a power cut the server first answers that it is starting.
      if (isDown)
        fail(
          lines.length < 3
            ? { code: "NO_RESPONSE", message: "Network Error" }
            : { code: "UNAVAILABLE", message: "O sistema ainda está iniciando." },
        );
    },
    retryMs: 5,
    atOnce: 4,
  });
  queue.push("a");
  queue.push("b");
  await vi.waitFor(() => expect(lines.length).toBeGreaterThan(3));
  isDown = false;
  await queue.idle();
  expect(new Set(lines).size).toBe(2);
  expect(lines.at(-1)).not.toBe(lines[0]);
});

it("looks for it again after a lost connection, and the others wait behind it", async () => {
  const taken: string[] = [];
  let tries = 0;
  const queue = useEntryQueue({
    find: async (text) =>
      (text === "a" && tries++ < 2 ? fail({ code: "NO_RESPONSE", message: "Network Error" }) : [hit(text)]) as Hit[],
    take: async ({ id }) => void taken.push(id),
    retryMs: 5,
    atOnce: 4,
  });
  for (const text of "abc") queue.push(text);
  await queue.idle();
  expect(taken).toEqual(["a", "b", "c"]);
});

it("keeps what is unknown or refused until somebody decides, and lets the others in", async () => {
  const taken: string[] = [];
  let isKnown = false;
  const queue = useEntryQueue({
    find: async (text) => (text === "x" && !isKnown ? [] : [hit(text)]),
    take: async ({ id }) => void (id === "no" ? fail({ message: "Sem estoque" }) : taken.push(id)),
  });
  for (const text of ["x", "no", "a"]) queue.push(text);
  await queue.idle();
  expect(queue.stuck.value.map(({ text, message }) => [text, message])).toEqual([
    ["x", "Não encontrado"],
    ["no", "Sem estoque"],
  ]);
  isKnown = true;
  queue.retry(queue.stuck.value[0]!);
  queue.remove(queue.stuck.value[0]!);
  await queue.idle();
  expect([taken, queue.entries.value.length]).toEqual([["a", "x"], 0]);
});

it("brings what a reload has interrupted into the document, and as the same line what may have arrived", async () => {
  const sent: unknown[] = [];
  const options = {
    find: async (text: string) => [hit(text)],
    keepAs: "kept",
    take: ({ id, lineId }: Hit, { mesa }: Typed) => (sent.push([id, lineId, mesa]), new Promise(() => undefined)),
  };
  const before = useEntryQueue(options);
  before.push("a", { mesa: 5 });
  before.push("b", { mesa: 5 });
  before.push("c", { mesa: 7 });
  await vi.waitFor(() => expect(sent.length).toBe(1));

  const after = useEntryQueue({
    ...options,
    take: async ({ id, lineId }: Hit, { mesa }: Typed) => sent.push([id, lineId, mesa]),
  });
  after.push("new");
  const tables: unknown[] = [];
  after.resume(({ mesa }) => tables.push(mesa));
  await after.idle();
  expect(tables).toEqual([5, 5, 7]);
  expect(sent.slice(1)).toEqual([
    ["new", expect.any(String), undefined],
    sent[0],
    ["b", expect.any(String), 5],
    ["c", expect.any(String), 7],
  ]);
  expect(sessionStorage.length).toBe(0);
});

it("after a reload, what was said still holds, and what only the user knows is asked again", async () => {
  const taken: unknown[] = [];
  const take = ({ id, quantidade }: Hit, { isComplete }: Typed) => {
    if (id === "unpriced") return fail({ message: "Informe o preço" });
    taken.push([id, quantidade, isComplete]);
    return new Promise(() => undefined);
  };
  const before = useEntryQueue({ find: async (text: string) => [hit(text)], take, keepAs: "said" });
  before.push("unpriced", { quantidade: 2 });
  await before.idle();
  before.push("first");
  before.push("chosen", { isComplete: true }, { ...hit("chosen"), quantidade: 3 });
  await vi.waitFor(() => expect(taken.length).toBe(1));

  const after = useEntryQueue({
    find: async (text: string) => [hit(text)],
    take: async ({ id, quantidade }: Hit, typed: Typed) =>
      taken.push([id, quantidade, typed.isComplete, typed.quantidade]),
    keepAs: "said",
  });
  after.resume(() => undefined);
  await after.idle();
  expect(taken.slice(1)).toEqual([
    ["unpriced", hit("unpriced").quantidade, false, 2],
    ["first", hit("first").quantidade, true, undefined],
    ["chosen", 3, true, undefined],
  ]);
});

it("whoever leaves without what is still on its way never finds it in a sale", async () => {
  const taken: string[] = [];
  let isDown = true;
  const options = {
    find: async (text: string) => (isDown ? fail({ code: "NO_RESPONSE" }) : [hit(text)]),
    take: async ({ id }: Hit) => taken.push(id!),
    retryMs: 5,
    keepAs: "left",
  };
  const page = effectScope();
  const queue = page.run(() => useEntryQueue(options))!;
  queue.push("a");
  queue.push("b");
  await vi.waitFor(() => expect(queue.entries.value[0]!.state).toBe("offline"));
  page.stop();
  isDown = false;
  await queue.idle();
  const next = useEntryQueue(options);
  next.resume(() => undefined);
  await next.idle();
  expect(taken).toEqual([]);
});

it("gives the place of a refused one to the same item that was entered since, and to no second piece of it", async () => {
  let refuses = true;
  const queue = useEntryQueue({
    find: async (text) => [hit(text)],
    take: async ({ id }) => (refuses && id === "a" ? fail({ message: "Sem estoque" }) : undefined),
  });
  queue.push("a");
  queue.push("a");
  await queue.idle();
  refuses = false;
  queue.push("b");
  queue.push("a");
  await queue.idle();
  expect(queue.entries.value.map(({ text, state }) => [text, state])).toEqual([["a", "stuck"]]);
  queue.push("a");
  await queue.idle();
  expect(queue.entries.value).toEqual([]);
});
