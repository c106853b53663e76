/*
 * Serves the network, permission, link and app info ports from what the browser itself offers.
 * Nothing is kept between calls: the microphone's status is asked of the browser each time, and a
 * request ends with the same question.
 */
import type { AppInfo, LinkOpener, NetworkMonitor, PermissionStatus, Permissions } from '@/platform/ports';

export const webNetwork: NetworkMonitor = {
  onChange(next) {
    // The event does not tell the kind of connection, hence "other".
    const online = () => next(['other']);
    const offline = () => next(['none']);
    addEventListener('online', online);
    addEventListener('offline', offline);
    return () => {
      removeEventListener('online', online);
      removeEventListener('offline', offline);
    };
  },
};

/** A browser that was told "no" does not ask again. */
const statusOf: Record<PermissionState, PermissionStatus> = {
  granted: 'granted',
  prompt: 'denied',
  denied: 'permanentlyDenied',
};

export const webPermissions: Permissions = {
  async microphoneStatus() {
    const { state } = await navigator.permissions.query({ name: 'microphone' });
    return statusOf[state];
  },

  async requestMicrophone() {
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      // The stream was opened only to make the browser ask; running tracks would keep the
      // microphone in use.
      for (const track of stream.getTracks()) track.stop();
    } catch (error) {
      // A refusal is an answer, not a failure. Where the state is still "prompt" after it, the
      // query below makes "denied" of it.
      if (!(error instanceof DOMException && error.name === 'NotAllowedError')) throw error;
    }
    return webPermissions.microphoneStatus();
  },

  openAppSettings: async () => false,
};

export const webLinks: LinkOpener = {
  async open(url) {
    // With "noopener" the browser would not tell whether it worked.
    const page = window.open(url, '_blank');
    // Takes from the new page its way back to this one, as "noopener" would have done.
    if (page) page.opener = null;
    return page !== null;
  },
};

export const webAppInfo: AppInfo = {
  package: async () => ({ version: __APP_VERSION__, build: __APP_BUILD__ }),
  device: async () => ({ manufacturer: 'Chromium', model: navigator.platform || 'Web' }),
};
