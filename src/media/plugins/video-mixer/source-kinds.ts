/*
 * Carries out adding, placing, changing and removing on a mix track for each kind of source. A
 * source list drives these: add for a new id, place and then change for a known one, remove for
 * one that is no longer wanted. Cameras and screens are captured through tracks of their own,
 * images and videos are loaded from their address first, and a text needs neither. When an add
 * fails after a camera, screen or video element was created, that is released before the error
 * goes on to the list.
 */
import { loadImage, loadVideo } from "../../base/pictures.ts";
import { screenProfileMap, videoProfileMap, type VideoProfile } from "../../base/profiles.ts";
import type { Room } from "../../room/room.ts";
import { LocalVideoTrack } from "../../track/camera-track.ts";
import type { LocalMixVideoTrack } from "../../track/mix-track.ts";
import { LocalScreenTrack } from "../../track/screen-track.ts";
import type { CameraItem, FileItem, ScreenItem, TextItem } from "./mixer-options.ts";
import type { SourceKind } from "./source-list.ts";

/** Cameras of their own: what the room sees of the main one has nothing to do with them. */
export function cameras(mix: LocalMixVideoTrack, { videoManager }: Room): SourceKind<CameraItem> {
  return {
    async add({ id, layout, cameraId, videoTrack, profile }) {
      const camera = new LocalVideoTrack(videoManager);
      camera.log.id += `-${id}`;
      setProfile(camera, profile, videoProfileMap);
      videoManager.leaveToMix(camera);
      try {
        await camera.capture({
          deviceId: cameraId,
          customSource: cameraId ? undefined : videoTrack,
        });
        mix.addCameraSource(id, camera, layout);
      } catch (error) {
        // The list records nothing for a failed add, so remove is never called for this id and the
        // camera has to be closed here.
        camera.close();
        throw error;
      }
    },
    place: (id, layout) => mix.updateCameraSource(id, layout),
    async change({ id, cameraId, videoTrack, profile }, previous) {
      // Is there because the list calls change only for an id whose add has succeeded.
      const camera = mix.inputLocalVideoTracks.get(id)!;
      // Compared as JSON text, so an equal profile in a new object is no change; the same fields
      // in another order do count as one.
      const isResized = JSON.stringify(profile) !== JSON.stringify(previous.profile);
      if (isResized) setProfile(camera, profile, videoProfileMap);
      // Another camera is captured with the new profile at once.
      const isSwitched = cameraId !== undefined && camera.isNeedToSwitchDevice(cameraId);
      // Whether the device differs has to be asked before this line, while the camera still has
      // its old one.
      if (cameraId) await camera.switchDevice(cameraId);
      else if (videoTrack && videoTrack !== previous.videoTrack)
        await camera.setInputMediaStreamTrack(videoTrack);
      if (!isResized) return;

      if (!isSwitched) await camera.applyProfile();
      // The layout is empty because place has already set it; what the mix still needs are the
      // settings that the camera has after the change.
      mix.updateCameraSource(id, {}, null, camera.settings);
    },
    remove: (id) => mix.removeCameraSource(id),
  };
}

export function screens(
  mix: LocalMixVideoTrack,
  { videoManager }: Room,
  handleEnded: (id: string) => void,
): SourceKind<ScreenItem> {
  return {
    async add({ id, layout, profile, captureElement, preferDisplaySurface }) {
      const screen = new LocalScreenTrack(videoManager);
      screen.log.id += `-${id}`;
      setProfile(screen, profile, screenProfileMap);
      try {
        await screen.capture({ captureElement, preferDisplaySurface });
        mix.addScreenSource(id, screen, layout);
      } catch (error) {
        screen.close();
        throw error;
      }
      // Added after the source is in the mix, so a failed add is never reported as an ended share.
      // Browsers fire this event when the user ends the sharing, not when a script calls stop() on
      // the track.
      screen.mediaTrack?.addEventListener("ended", () => handleEnded(id));
    },
    place: (id, layout) => mix.updateScreenSource(id, layout),
    // Another screen would have to be chosen by the user.
    async change() {},
    remove: (id) => mix.removeScreenSource(id),
  };
}

export function texts(mix: LocalMixVideoTrack): SourceKind<TextItem> {
  return {
    // Being async turns a throw into a rejected promise, which is the form that the list's
    // contract has for add and change.
    add: async (item) => mix.addTextSource(item),
    place: (id, layout) => mix.updateTextSource({ id, layout }),
    change: async (item) => mix.updateTextSource(item),
    remove: (id) => mix.removeTextSource(id),
  };
}

export function images(mix: LocalMixVideoTrack): SourceKind<FileItem> {
  return {
    // The picture is loaded before the mix is touched, so an address that fails leaves no
    // half-made source.
    add: async ({ id, url, layout }) => mix.addImageSource(id, await loadImage(url), layout),
    place: (id, layout) => mix.updateImageSource(id, layout),
    async change({ id, url }, previous) {
      // The same address loads nothing again. A new one is loaded first, so the old picture stays
      // if that fails.
      if (url !== previous.url) mix.updateImageSource(id, {}, await loadImage(url));
    },
    remove: (id) => mix.removeImageSource(id),
  };
}

export function videos(mix: LocalMixVideoTrack): SourceKind<FileItem> {
  return {
    async add({ id, url, layout }) {
      const video = await loadVideo(url);
      try {
        mix.addVideoSource(id, video, layout);
      } catch (error) {
        // The mix didn't take the element, so nothing else would release it. Removing the address
        // and calling load() makes it let go of its media.
        video.removeAttribute("src");
        video.load();
        throw error;
      }
    },
    place: (id, layout) => mix.updateVideoSource(id, layout),
    async change({ id, url }, previous) {
      if (url !== previous.url) mix.updateVideoSource(id, {}, await loadVideo(url));
    },
    remove: (id) => mix.removeVideoSource(id),
  };
}

/** A name that is unknown leaves the usual profile. */
function setProfile(
  track: LocalVideoTrack,
  profile: CameraItem["profile"],
  named: ReadonlyMap<string, VideoProfile>,
): void {
  // A missing profile gives undefined just like an unknown name, so leaving it out of an update
  // doesn't bring the usual profile back.
  const wanted = typeof profile === "string" ? named.get(profile) : profile;
  if (wanted) track.setProfile(wanted);
}
