# Parses a command with PowerShell's own parser, without running it, and prints the syntax tree as one JSON object.
param([Parameter(Mandatory = $true)][string]$Command)

$ErrorActionPreference = 'Stop'
# Without a console there is no encoding to set.
try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch { }

# ConvertTo-Json goes 100 levels deep and cuts off the rest unsaid; a node takes up to three of them.
$maxDepth = 30
$skipped = 'Parent', 'Extent', 'ErrorPosition', 'StaticType'

function ConvertTo-Field($value, [int]$depth) {
    if ($null -eq $value) { return $null }
    if ($value -is [System.Management.Automation.Language.Ast]) { return ConvertTo-Node $value ($depth + 1) }
    if ($value -is [System.Management.Automation.VariablePath]) { return $value.UserPath }
    if ($value -is [string] -or $value -is [bool]) { return $value }
    if ($value -is [System.Enum] -or $value -is [ValueType]) { return $value.ToString() }
    if ($value.GetType().Name -like 'Tuple*') {
        # Clauses of "if" and "switch", entries of a hash table.
        return , @((ConvertTo-Field $value.Item1 $depth), (ConvertTo-Field $value.Item2 $depth))
    }
    if ($value -is [System.Collections.IEnumerable]) {
        $items = New-Object System.Collections.ArrayList
        foreach ($item in $value) { [void]$items.Add((ConvertTo-Field $item $depth)) }
        return , $items.ToArray()
    }
    return $null
}

function ConvertTo-Node([System.Management.Automation.Language.Ast]$ast, [int]$depth) {
    if ($depth -gt $maxDepth) { throw 'The command is nested too deeply' }
    $node = [ordered]@{ Type = $ast.GetType().Name; Text = $ast.Extent.Text }
    foreach ($property in $ast.GetType().GetProperties()) {
        if ($skipped -contains $property.Name -or $property.GetIndexParameters().Count -gt 0) { continue }
        $node[$property.Name] = ConvertTo-Field $property.GetValue($ast, $null) $depth
    }
    return $node
}

try {
    $tokens = $null
    $errors = $null
    $ast = [System.Management.Automation.Language.Parser]::ParseInput($Command, [ref]$tokens, [ref]$errors)
    $messages = @($errors | ForEach-Object { @{ Message = $_.Message } })
    $result = [ordered]@{ success = $true; ast = (ConvertTo-Node $ast 0); parseErrors = $messages }
} catch {
    $result = [ordered]@{ success = $false; error = $_.Exception.Message }
}
ConvertTo-Json -InputObject $result -Depth 100 -Compress
