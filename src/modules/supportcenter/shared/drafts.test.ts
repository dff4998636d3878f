/*
 * Follows messages that could not be confirmed as sent: they go back into the draft, are taken out
 * again, and are posted a second time. The tests compare the once keys, because a returned message
 * must keep its key for the server to recognise it.
 */
import { expect, it, vi } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { type Draft, emptyDraft, giveBack, type OutgoingMessage, takeMessages } from "./drafts";
import { post } from "./posting";

const file = (name: string, size: number) => ({ name, size, format: "text/plain", data: "eA==" });
/**
 * Types and sends in one step. The files are added to the draft first, since takeMessages treats
 * files from outside it, with no text, as a recording.
 */
const write = (draft: Draft, text: string, ...files: ReturnType<typeof file>[]) => {
  draft.text = text;
  draft.attachments.push(...files);
  return takeMessages(draft, text, [...draft.attachments]);
};
const shown = (messages: OutgoingMessage[]) =>
  messages.map(({ content, attachments }) => [content, ...attachments.map(({ name }) => name)]);

it("sends what came back as the messages that they were, in their order and under their keys", () => {
  const draft = emptyDraft();
  const [first] = write(draft, "Bom dia", file("a", 1));
  const [second] = write(draft, "Segue a tabela");
  draft.text = "E mais";
  // Each returned message lands behind those returned before it and ahead of "E mais", which was
  // typed since.
  giveBack(draft, first);
  giveBack(draft, second);
  expect(draft.text).toBe("Bom dia\nSegue a tabela\nE mais");
  const again = write(draft, draft.text, file("b", 2));
  expect(shown(again)).toEqual([["Bom dia", "a"], ["Segue a tabela"], ["E mais", "b"]]);
  expect(again.map(({ once }) => once === first.once || once === second.once)).toEqual([true, true, false]);
  expect(draft).toEqual(emptyDraft());
});

it("leaves the text in the field when a recording goes", () => {
  const draft = emptyDraft();
  const [lost] = write(draft, "Já volto");
  giveBack(draft, lost);
  // No text and a file that is not in the draft: this goes alone under a new key, and the returned
  // text stays for later.
  const [voice] = takeMessages(draft, "", [file("audio", 9)]);
  expect([draft.text, voice.once === lost.once]).toEqual(["Já volto", false]);
});

// The first try was "Bom dia" with file a. " João" was added after a blank and goes alone, but
// "zinho" continues a word, so the whole text is sent again.
it.each([
  ["Bom dia", [], []],
  ["Bom dia João", [file("b", 2)], [["João", "b"]]],
  ["Bom diazinho", [], [["Bom diazinho"]]],
  ["Boa tarde", [], [["Boa tarde"]]],
])("after a lost answer sends of %j only what the first try had not brought", async (text, files, rest) => {
  const draft = emptyDraft();
  const [lost] = write(draft, "Bom dia", file("a", 1));
  giveBack(draft, lost);
  const sent: OutgoingMessage[] = [];
  const take = vi.fn();
  for (const message of write(draft, text, ...files)) {
    // The lost key is answered as already done, with the size as a string. What remains must come
    // under a new key to get through.
    await post(message, {
      send: async (what) => {
        if (what.once === lost.once)
          throw errorRecord("", {
            code: "ALREADY_DONE",
            body: { answer: { content: "Bom dia", attachments: [{ size: "1" }] } },
          });
        sent.push({ ...what });
        return { content: what.content };
      },
      read: (answer: { content: string }) => answer,
      take,
      told: () => undefined,
    });
  }
  expect(shown(sent)).toEqual(rest);
  // One call for the message that had arrived, and one more for a rest that was sent.
  expect(take).toHaveBeenCalledTimes(1 + rest.length);
});
