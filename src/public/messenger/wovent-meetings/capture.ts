// This device's microphone, camera and screen.

export function stopTracks(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** Microphone and camera, else the microphone alone, else a stream without tracks. */
export async function captureLocal(isWanted: () => boolean): Promise<MediaStream> {
  for (const video of [true, false]) {
    if (!isWanted()) break;
    try {
      return await navigator.mediaDevices.getUserMedia({ audio: true, video });
    } catch {
      // A device may be missing, refused or in use. The member then takes part without it.
    }
  }
  return new MediaStream();
}

/**
 * Calls back when a device is lost in the middle of a meeting, such as a headset that has run empty. Its
 * track has left the stream by then.
 */
export function whenLost(stream: MediaStream, listener: (kind: string) => void): void {
  for (const track of stream.getTracks()) {
    track.addEventListener('ended', () => {
      stream.removeTrack(track);
      listener(track.kind);
    });
  }
}

/** A black picture. Without one, the others would go on seeing the last picture of a screen. */
export function blackPicture(): MediaStream {
  const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 180 });
  const stream = canvas.captureStream();
  const [track] = stream.getTracks();
  // A canvas sends a frame only when it is drawn on, and a single one may get lost.
  const painting = setInterval(() => {
    if (track?.readyState === 'live')
      canvas.getContext('2d')?.fillRect(0, 0, canvas.width, canvas.height);
    else clearInterval(painting);
  }, 500);
  return stream;
}
