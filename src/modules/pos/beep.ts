let audio: AudioContext | undefined;

/** Who scans looks at the goods, not at the screen: a low tone says that something did not go in. */
export function beep(): void {
  try {
    audio ??= new AudioContext();
    const tone = audio.createOscillator();
    const volume = audio.createGain();
    tone.frequency.value = 220;
    volume.gain.value = 0.15;
    tone.connect(volume).connect(audio.destination);
    tone.start();
    tone.stop(audio.currentTime + 0.25);
  } catch {
    // A machine without sound shows it all the same.
  }
}
