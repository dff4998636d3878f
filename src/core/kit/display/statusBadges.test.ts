// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { expect, it } from "vitest";
import UserAvatar from "../media/UserAvatar.vue";
import SyncStatusIndicator from "./SyncStatusIndicator.vue";

// Three names still give two initials, "AP", and an empty name gives a question mark instead of a
// blank circle.
it.each([
  ["maria", "M"],
  ["ana paula souza", "AP"],
  ["", "?"],
])("an avatar without a picture shows the initials of %s", (name, initials) => {
  // The text is expected at half the avatar's size: 40 gives 20px.
  const avatar = mount(UserAvatar, { props: { name, size: 40, avatarLink: "https://www.gravatar.com/avatar/1" } });
  expect(avatar.find("img").exists()).toBe(false);
  expect(avatar.text()).toBe(initials);
  expect(avatar.find("span span").attributes("style")).toContain("font-size: 20px");
});

it("counts are capped in sight and whole in the tooltip", () => {
  // 150 is shown as "99+" while the tooltip keeps the exact number. A rejected count of 0 must
  // leave its badge out altogether.
  const status = mount(SyncStatusIndicator, { props: { state: "error", pendingCount: 150, rejectedCount: 0 } });
  expect(status.find(".sync-dot--danger").attributes("title")).toBe("Erro de Sync");
  expect(status.find(".sync-badge").text()).toBe("99+");
  expect(status.find(".sync-badge").attributes("title")).toBe("150 itens pendentes");
  expect(status.find(".sync-badge--rejected").exists()).toBe(false);
});
