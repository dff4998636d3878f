// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { runEmbeddedSignup } from "./metaSignup";

/**
 * Sends the report as JSON text, because `reported` ignores data that are not a string.
 */
const say = (origin: string, numberId: string) =>
  window.dispatchEvent(
    new MessageEvent("message", {
      origin,
      data: JSON.stringify({
        type: "WA_EMBEDDED_SIGNUP",
        event: "FINISH",
        data: { phone_number_id: numberId, waba_id: "20" },
      }),
    }),
  );

it("hands on the number that Meta's window reports, and believes nobody else", async () => {
  const signup = runEmbeddedSignup(
    {
      init: () => {},
      login: (done) => {
        say("https://www.facebook.com", "10");
        // Comes after the real report, so it would replace "10" if its origin were accepted. The
        // name ends in "facebook.com", but no dot stands before it.
        say("https://evilfacebook.com", "666");
        done({ authResponse: { code: "c-1" } });
      },
    },
    "config",
  );
  expect(await signup).toEqual({ code: "c-1", phoneNumberId: "10", businessAccountId: "20", businessId: "" });
});
