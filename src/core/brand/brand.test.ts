// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { effectScope, nextTick } from "vue";
import { settings } from "@/core/settings";
import { useAppStore, type WhiteLabelRecord } from "@/core/stores/app";
import { readableAccent } from "./accent";
import { branding, siteLink } from "./branding";
import { applyBrandToDocument } from "./document";
import { shellPageSetup } from "./page";
import { useWhiteLabel } from "./whiteLabel";

/**
 * `~=` matches one word of `rel`, so "icon" also finds "shortcut icon". `getAttribute` returns the
 * address as written, not completed with the page's own.
 */
const addresses = (rel: string) =>
  [...document.querySelectorAll<HTMLLinkElement>(`link[rel~="${rel}"]`)].map((link) => link.getAttribute("href"));
const enter = (id: string, whiteLabel?: WhiteLabelRecord) => useAppStore().setCurrentOrg({ id, whiteLabel });

beforeEach(() => {
  setActivePinia(createPinia());
  settings.siteUrl = "https://example.com";
  // Two icon links, so that the tests can tell whether a brand replaces both or leaves an old one
  // beside its own.
  document.head.innerHTML =
    '<link rel="shortcut icon" href="/old.ico"><link rel="icon" href="/favicon-32x32.png"><link rel="manifest" href="/manifest.webmanifest">';
});

describe("white label", () => {
  // In the second row a logo alone does not make a white label and the system keeps its own name,
  // yet the logo already serves as the icon.
  it.each<[string, WhiteLabelRecord | undefined, boolean, string, string]>([
    ["none", undefined, false, "Orbiva", ""],
    ["logo without a name", { logoUrl: "/l.png" }, false, "Orbiva", "/l.png"],
    [
      "small logo before the large one",
      { systemName: "Loja+", logoUrl: "/l.png", logoSmallUrl: "/s.png" },
      true,
      "Loja+",
      "/s.png",
    ],
  ])("%s", (_, record, isWhiteLabel, systemName, faviconUrl) => {
    enter("a", record);
    const brand = useWhiteLabel();
    expect([brand.isWhiteLabel.value, brand.systemName.value, brand.faviconUrl.value]).toEqual([
      isWhiteLabel,
      systemName,
      faviconUrl,
    ]);
  });

  it("leads to the brand's own site", () => {
    // The site has no slash at its end, and `siteLink` has to give the same address for a path
    // with or without a leading one.
    enter("a", { systemName: "Loja+", siteUrl: "https://loja.example" });
    expect([branding.name, siteLink("contato"), siteLink("/contato"), branding.ecommerceUrl]).toEqual([
      "Loja+",
      "https://loja.example/contato",
      "https://loja.example/contato",
      "https://loja.example/modulos/loja-virtual/",
    ]);
  });

  it("leaves one icon and one manifest, however often a brand is applied", async () => {
    // These spies only watch: the real functions still run, so the addresses and the blob below
    // are genuine.
    const release = vi.spyOn(URL, "revokeObjectURL");
    const make = vi.spyOn(URL, "createObjectURL");
    applyBrandToDocument({ systemName: "Loja+", faviconUrl: "/f.png" });
    applyBrandToDocument({ systemName: "Loja+", faviconUrl: "/f.png" });
    expect(addresses("icon")).toEqual(["/f.png"]);
    expect(addresses("manifest")).toEqual([make.mock.results[1]!.value]);
    // Each application makes a new object address for the manifest. The second must release the
    // first, or every change of brand would leave a blob in memory; the address in use must not be
    // released.
    expect(release).toHaveBeenCalledExactlyOnceWith(make.mock.results[0]!.value);
    const manifest = JSON.parse(await (make.mock.calls[1]![0] as Blob).text());
    expect(manifest).toMatchObject({
      name: "Loja+ - Sistema de Gestão",
      short_name: "Loja+",
      icons: [{ sizes: "192x192" }, { sizes: "512x512" }],
    });
  });

  it("goes with the company that has it", async () => {
    enter("a", { systemName: "Loja+", faviconUrl: "/f.png", primaryColor: "#ffd400" });
    // The layout that asked for it is gone after a sign-out.
    const layout = effectScope();
    // The scope is stopped at once, which would end any watcher bound to it. The changes of
    // company below still have to reach the document.
    layout.run(() => shellPageSetup());
    layout.stop();
    await nextTick();
    expect(addresses("icon")).toEqual(["/f.png"]);
    // This brand has a name but no icon, so the icon of the brand before must not stay; the page's
    // own comes back.
    enter("c", { systemName: "Sem ícone" });
    await nextTick();
    expect(addresses("icon")).toEqual(["/favicon-32x32.png"]);
    // Without any brand the original manifest returns as well, and the class "branded" is gone
    // from the root element.
    enter("b");
    await nextTick();
    expect([addresses("icon"), addresses("manifest"), document.documentElement.className]).toEqual([
      ["/favicon-32x32.png"],
      ["/manifest.webmanifest"],
      "",
    ]);
  });
});

// The first colour is dark enough and stays as it is. The second loses 5% a step, rounded down:
// 255 212 0, then 242 201 0, and after eleven steps 141 116 0, the first shade to reach 4.5 : 1
// against white. A colour name is not six hex digits, so it gives undefined.
it.each([
  ["#0f766e", "rgb(15 118 110)"],
  ["#ffd400", "rgb(141 116 0)"],
  ["red", undefined],
])("a brand colour can be read: %s", (color, expected) => {
  expect(readableAccent(color)).toBe(expected);
});
