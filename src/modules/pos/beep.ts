import { oscillate, soundOutput } from "@/core/kit/media/sound";

/** Who scans looks at the goods, not at the screen: a low tone says that something did not go in. */
export function beep(): void {
  try {
    const output = soundOutput();
    const tone = oscillate(output.currentTime, output.currentTime + 0.25);
    const volume = output.createGain();
    tone.frequency.value = 220;
    volume.gain.value = 0.15;
    tone.connect(volume).connect(output.destination);
  } catch {
    // A machine without sound shows it all the same.
  }
}
