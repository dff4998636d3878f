// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { expect, it } from "vitest";
import AccessScheduleGrid from "./AccessScheduleGrid.vue";

it("reports what a click on a day or a preset changes, and nothing while it is disabled", async () => {
  const grid = mount(AccessScheduleGrid, { props: { modelValue: [] } });
  // Three actions, by mouse and by keyboard, each of which is expected to report one change while
  // the grid is enabled.
  const use = async () => {
    await grid
      .findAll(".asg__day")
      .find((label) => label.text() === "Segunda")!
      .trigger("click");
    await grid.find(".asg__preset").trigger("click");
    await grid.find("[data-day='2'][data-cell='20']").trigger("keydown", { key: " " });
  };
  await use();
  // A click on "Segunda" gives weekday 1 for the whole day, whose end is written "24:00" and not
  // "00:00".
  expect(grid.emitted("update:modelValue")![0]).toEqual([[{ weekday: 1, timeFrom: "00:00", timeTo: "24:00" }]]);
  expect(grid.emitted("update:modelValue")).toHaveLength(3);
  await grid.setProps({ disabled: true });
  await use();
  // Still the three events from before: the same actions added none.
  expect(grid.emitted("update:modelValue")).toHaveLength(3);
});
