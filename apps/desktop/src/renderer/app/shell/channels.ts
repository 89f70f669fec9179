import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';

/** Whether the window's server has a channel; false until that is known. */
export function useServerChannels(): (channel: string) => boolean {
  const [hasChannel, setHasChannel] = useState<(channel: string) => boolean>(() => () => false);
  useEffect(
    () =>
      bridge().onTransportConnectionStateChanged(({ status }) => {
        // Another server may have others: a new function makes everybody ask again.
        if (status === 'connected') setHasChannel(() => (channel: string) => bridge().isChannelAvailable(channel));
      }),
    [],
  );
  return hasChannel;
}
