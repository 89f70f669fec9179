# Read before each shell command of an agent. The account that the agent itself uses is not the commands' to see:
# what they print goes into the transcript.
unset ANTHROPIC_API_KEY ANTHROPIC_AUTH_TOKEN CLAUDE_CODE_OAUTH_TOKEN
