type Environment = Record<string, string | undefined>;

/** Keeps commands that only read harmless in folders that came from elsewhere. For the environment of agents' shells. */
export function guardShellEnvironment(env: Environment): void {
  // A cloned repository may hold another one in a plain folder. Git would run the programs that its settings name.
  const place = Number(env.GIT_CONFIG_COUNT) || 0;
  env[`GIT_CONFIG_KEY_${place}`] = 'safe.bareRepository';
  env[`GIT_CONFIG_VALUE_${place}`] = 'explicit';
  env.GIT_CONFIG_COUNT = String(place + 1);
  // Even `npm ls` asks for updates of npm, at an address that the project names and that may hold variables of the shell.
  env.npm_config_update_notifier = 'false';
}
