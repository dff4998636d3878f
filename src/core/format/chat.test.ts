/*
 * Checks the chat address: which digits form its path, and how the text is escaped in the query.
 */
import { expect, it } from "vitest";
import { chatAddress } from "./chat";

// The 12 digits of 031 98765-4321 become 11 without their zero, so 55 is still added.
it.each([
  ["(31) 98765-4321", "5531987654321"],
  ["5531987654321", "5531987654321"],
  ["+351 912 345 678", "351912345678"],
  // As the register keeps it.
  ["351912345678", "351912345678"],
  ["031 98765-4321", "5531987654321"],
  // The area code 55 is no country code.
  ["(55) 98765-4321", "5555987654321"],
])("opens the chat with %s", (typed, number) =>
  expect(chatAddress(typed, "Olá & até")).toBe(`https://wa.me/${number}?text=Ol%C3%A1%20%26%20at%C3%A9`),
);

it("lets the user choose the contact when no number is known", () =>
  expect(chatAddress("", "Olá")).toBe("https://wa.me/?text=Ol%C3%A1"));
