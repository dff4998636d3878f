/*
 * Checks how mentions are read out of a text and how a colleague's message is turned into one for
 * the chat view. Both functions are pure, so plain objects are enough.
 */
import { expect, it } from "vitest";
import { mentionsIn, toChatMessage } from "./messages";

/**
 * "Ana" is also the beginning of "Ana Lima", which is what makes the order of the search matter.
 */
const people = [
  { id: "a", name: "Ana" },
  { id: "al", name: "Ana Lima" },
  { id: "b", name: "Bruno" },
];

it("finds whom a message names: the longest name, and everybody in groups alone", () => {
  expect(mentionsIn("@Ana Lima e @Bruno, confiram", people, true)).toEqual({
    mentionAll: false,
    mentionUserIds: ["al", "b"],
  });
  // Sorted because the longer name is found first, which gives "al" before "a".
  expect(mentionsIn("@Ana Lima e @Ana", people, true).mentionUserIds.sort()).toEqual(["a", "al"]);
  expect(
    [
      mentionsIn("@todos olhem", people, true),
      mentionsIn("@todos olhem", people, false),
      mentionsIn("@todosos", people, true),
    ].map(({ mentionAll }) => mentionAll),
  ).toEqual([true, false, false]);
});

// The same message is seen by its author, by a colleague and as a system message: only the author
// sees the READ.
it("shows own messages on the own side, with what became of them", () => {
  const message = { id: "1", content: "oi", authorId: "a", authorName: "Ana" };
  expect(
    [
      toChatMessage(message, "a", "", [], "READ"),
      toChatMessage(message, "b", "", [], "READ"),
      toChatMessage({ ...message, system: true }, "a"),
    ].map(({ senderType, deliveryStatus }) => [senderType, deliveryStatus]),
  ).toEqual([
    ["operator", "READ"],
    ["visitor", ""],
    ["system", ""],
  ]);
});
