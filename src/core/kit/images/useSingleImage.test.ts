// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { h } from "vue";
import { afterEach, describe, expect, it, vi } from "vitest";
import { FileManagerService } from "@/core/files/FileManagerService";
import { useArriving } from "../form/arriving";
import { useSingleImage } from "./useSingleImage";

/**
 * The composable creates its own service, so the spies sit on the prototype, where they reach that
 * instance too.
 */
const upload = vi.spyOn(FileManagerService.prototype, "uploadBase64");
const register = vi.spyOn(FileManagerService.prototype, "registerExternalUrl");
const release = vi.spyOn(URL, "revokeObjectURL");
// Forgets the recorded calls only, so that `not.toHaveBeenCalled` in one test does not see the
// uploads of another. Prepared answers survive this.
afterEach(() => vi.clearAllMocks());

/**
 * Runs the composable inside a mounted component, because it injects and registers an unmount
 * hook. The record's value is a plain variable that `setValue` can change from outside, as when
 * another record is shown.
 */
function open(start = "antiga.png", provide = {}) {
  let value = start;
  let image!: ReturnType<typeof useSingleImage>;
  const host = {
    setup: () => {
      image = useSingleImage(
        { pathTable: "org_logo", isPublic: true },
        () => value,
        (address) => (value = address),
      );
      return () => null;
    },
  };
  // `useArriving` runs in the parent of the component with the image, so that it can wait for
  // uploads started further down.
  let arrived!: ReturnType<typeof useArriving>;
  const frame = { setup: () => ((arrived = useArriving()), () => h(host)) };
  mount(frame, { global: { provide } });
  return { image, arrived, value: () => value, setValue: (address: string) => (value = address) };
}
const file = (type: string) => new File(["x"], "foto", { type });

describe("upload", () => {
  // A link in the answer wins; with an id alone, the address is built from the id.
  it.each([
    ["image/png", { link: "https://x/1.png", id: "1" }, "https://x/1.png"],
    ["image/webp", { id: "7" }, "/api/filemanager/7"],
    ["image/gif", { id: "8" }, "/api/filemanager/8"],
  ])("of %s gives the stored address", async (type, answer, address) => {
    upload.mockResolvedValueOnce(answer);
    const { image, value } = open();
    await image.upload(file(type));
    expect(value()).toBe(address);
    // "eA==" is the Base64 form of the file's only character, "x", without a data URL prefix.
    expect(upload).toHaveBeenCalledWith("eA==", {
      fileName: "foto",
      contentType: type,
      pathTable: "org_logo",
      isPublic: true,
    });
  });

  // The type alone decides, so a file without one is refused too, before editing starts or a
  // request is sent.
  it.each(["application/pdf", "image/svg+xml", ""])("refuses %o and sends nothing", async (type) => {
    const { image, value } = open();
    await image.upload(file(type));
    expect([image.failure.value, value()]).toEqual([
      "Selecione um arquivo de imagem (jpg, png, webp, gif).",
      "antiga.png",
    ]);
    expect(upload).not.toHaveBeenCalled();
  });

  it("keeps the value when it fails", async () => {
    const { image, value } = open();
    // An answer with neither link nor id counts as a failure with its own message; the rejection
    // below carries no message and gets the general one.
    upload.mockResolvedValueOnce({});
    await image.upload(file("image/png"));
    expect([image.failure.value, image.busy.value, value()]).toEqual([
      "Resposta do FileManager sem link.",
      false,
      "antiga.png",
    ]);
    upload.mockRejectedValueOnce({});
    await image.upload(file("image/png"));
    expect(image.failure.value).toBe("Falha ao enviar a imagem.");
  });

  it("lets the first local copy go before the second is made, and writes into no other record", async () => {
    upload.mockResolvedValue({ id: "1" });
    const { image, value, setValue } = open();
    await image.upload(file("image/png"));
    const first = image.preview.value;
    // Not awaited: the old preview must be revoked at once, and the value has to change while this
    // upload is still under way.
    const second = image.upload(file("image/png"));
    expect(release).toHaveBeenCalledWith(first);
    setValue("de outro registro.png");
    await second;
    // The upload remembers the value it started with. As that is no longer the current one, its
    // address is dropped.
    expect(value()).toBe("de outro registro.png");
  });
});

it("begins to edit the record, whose save waits for the picture", async () => {
  // Returns undefined, which lets the upload go on; only an explicit false forbids it.
  const startEditing = vi.fn();
  const { image, value, arrived } = open("", { startEditing });
  upload.mockResolvedValueOnce({ id: "1" });
  void image.upload(file("image/png"));
  expect(startEditing).toHaveBeenCalled();
  expect([await arrived(), value()]).toEqual([true, "/api/filemanager/1"]);
  upload.mockRejectedValueOnce({});
  void image.upload(file("image/png"));
  // A failed upload holds back one save: the first wait reports false, and the next one true,
  // since nothing is pending any more.
  expect([await arrived(), await arrived()]).toEqual([false, true]);
});

it("sends nothing for who may only read the record", async () => {
  const { image } = open("", { startEditing: () => false });
  await image.upload(file("image/png"));
  expect(upload).not.toHaveBeenCalled();
  expect(image.failure.value).toContain("permissão");
});

describe("external media", () => {
  it.each([
    ["a reference is registered", { item: { url: "https://m/1" } }, { link: "https://x/1" }, "https://x/1"],
    [
      "a registration that fails changes nothing",
      { mode: "reference" as const, item: { url: "https://m/1" } },
      null,
      "https://m/1",
    ],
    ["an import is stored already", { mode: "import" as const, file: { id: "9" } }, null, "/api/filemanager/9"],
    ["an import without an address is no choice", { mode: "import" as const, file: {} }, null, "antiga.png"],
  ])("%s", async (_, choice, answer, address) => {
    // A null answer stands for a registration that fails; the picture's outside address is then
    // used as it is.
    if (answer) register.mockResolvedValueOnce(answer);
    else register.mockRejectedValueOnce(new Error("fora do ar"));
    const { image, value } = open();
    image.isPickerOpen.value = true;
    await image.choose(choice);
    // The picker closes only when an address was found, so it must still be open exactly where the
    // old value remains.
    expect([value(), image.isPickerOpen.value]).toEqual([address, address === "antiga.png"]);
    // Imports never call the registration, so their prepared rejection would stay queued for the
    // next case; clearing the calls does not remove it.
    register.mockReset();
  });
});
