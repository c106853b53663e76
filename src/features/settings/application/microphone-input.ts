/*
 * Guards a PCM microphone against a second start while one is running and against any start after
 * disposal. `start` does not look at the permission, so the caller has to settle that first with
 * `permission`.
 */
import { StateError, UnsupportedError } from '@/core/errors';
import type { PcmInput, PermissionStatus, Permissions } from '@/platform/ports';

export type RangeMicrophonePermission = PermissionStatus;

/** The microphone, once the person has allowed it. */
export class MicrophoneRangeAcousticAudioInput {
  private readonly microphone: PcmInput;
  private readonly permissions: Permissions;
  private isStarted = false;
  private disposed = false;

  constructor({ microphone, permissions }: { readonly microphone: PcmInput; readonly permissions: Permissions }) {
    this.microphone = microphone;
    this.permissions = permissions;
  }

  /** Only with `request` the person may be asked. */
  async permission(request: boolean): Promise<RangeMicrophonePermission> {
    const status = await this.permissions.microphoneStatus();
    // These two are returned as they are, without a question. A `denied` status leads to a new
    // question, but only with `request`.
    const isFinal = status === 'granted' || status === 'permanentlyDenied';
    return request && !isFinal ? this.permissions.requestMicrophone() : status;
  }

  async start(on: Parameters<PcmInput['start']>[0]): Promise<void> {
    if (this.disposed) throw new StateError('Источник микрофона уже закрыт.');
    if (this.isStarted) throw new StateError('Микрофон уже запущен.');
    if (!this.microphone.supported) throw new UnsupportedError('Устройство не поддерживает поток PCM16.');
    // Set before the await, so a second call during a slow start is refused.
    this.isStarted = true;
    try {
      await this.microphone.start(on);
    } catch (error) {
      this.isStarted = false;
      throw error;
    }
  }

  async stop(): Promise<void> {
    if (!this.isStarted) return;
    // Cleared before the await, so overlapping calls stop the microphone once.
    this.isStarted = false;
    await this.microphone.stop();
  }

  async dispose(): Promise<void> {
    // Set first, so that no start can slip in while the stop is still running.
    this.disposed = true;
    await this.stop();
  }
}
